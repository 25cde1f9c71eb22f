import { app } from 'electron';
import type { ActuatorClient } from './client.ts';
import { createNodeActuatorClient, type LsConnection } from './nodeClient.ts';

/** The client that every actuator type of the main process registers on. */
let main: ReturnType<typeof createNodeActuatorClient> | undefined;
let connection: LsConnection | undefined;
let started = false;

function getMain() {
  main ??= createNodeActuatorClient({
    clientName: 'hub-main',
    clientVersion: app.getVersion(),
    connection: () => connection,
  });
  return main;
}

/** Handlers may register before the language server runs: the client connects once it is started. */
export function getMainActuatorClient(): ActuatorClient {
  return getMain().client;
}

/** Starts the client, or moves the running one to another port. */
export function startMainActuatorClient(port: number, csrf: string): void {
  connection = { port, csrf };
  if (started) return getMainActuatorClient().onPortChanged();
  started = true;
  getMainActuatorClient().start();
}

/** Does nothing before the first start. */
export function mainActuatorClientPortChanged(port: number): void {
  if (!connection) return;
  connection = { ...connection, port };
  if (started) getMainActuatorClient().onPortChanged();
}

/** Tells the language server that all actuators go away. Never fails. */
export async function stopMainActuatorClient(): Promise<void> {
  if (!main || !started) return;
  started = false;
  try {
    await main.client.stop();
  } catch (error) {
    console.error('[ActuatorClient:hub-main] stop failed:', error);
  } finally {
    // A client that was started meanwhile uses the same transports.
    if (!started) main.transports.close();
  }
}
