import { join } from 'node:path';
import type { ApplicationFacts } from './applicationFacts.ts';
import type { Environment } from './loginShellEnv.ts';
import { setupNodeWrapper } from './nodeWrapper.ts';
import { appendWslAuthEnvForwarding } from './wsl/authForwarding.ts';

/** A package whose entry script the server runs as a process of its own. */
interface LsNodeModule {
  name: string;
  /** Environment variable that tells the server the path of the script. */
  envVar: string;
  relativePath: string[];
}

/** Packages for the server. The build must keep them out of the asar archive, which only Electron can read. */
const LS_NODE_MODULES: readonly LsNodeModule[] = [
  {
    name: '@quorvane/browser-devtools-mcp',
    envVar: 'SPIREL_DEVTOOLS_MCP_JS',
    relativePath: ['build', 'src', 'bin', 'browser-devtools-mcp.js'],
  },
];

/** Keeps the MCP servers from looking for settings, sending statistics and checking for updates. */
const DEVTOOLS_MCP_ENV = {
  SPIREL_DEVTOOLS_MCP_NO_CONFIG_DISCOVERY: '1',
  SPIREL_DEVTOOLS_MCP_NO_USAGE_STATISTICS: '1',
  SPIREL_DEVTOOLS_MCP_NO_UPDATE_CHECKS: '1',
};

interface LsEnvironmentOptions {
  app: ApplicationFacts;
  /** Environment of the login shell. It overrides the application's own. */
  shellEnv: Environment;
  csrfToken: string;
  isWsl: boolean;
  platform: NodeJS.Platform;
}

/**
 * Environment variables of the language server's process. In WSL, that is `wsl.exe`, which passes on only those that
 * `wsl/authForwarding.ts` names.
 */
export function lsEnvironment(options: LsEnvironmentOptions): NodeJS.ProcessEnv {
  const { app, platform } = options;
  const env: NodeJS.ProcessEnv = {
    ...process.env,
    ...options.shellEnv,
    VELMORA_SERVER_CSRF_TOKEN: options.csrfToken,
    VMR_REQUIRE_AUTHENTICATED_UI_BOOTSTRAP: '1',
    ...DEVTOOLS_MCP_ENV,
  };
  if (options.isWsl) appendWslAuthEnvForwarding(env);
  // Each user-data folder has its own server configuration.
  else env.TAVEN_CONFIG_DIR ||= app.userDataDir;
  if (app.activePortFile) {
    env.VMR_BROWSER_ACTIVE_PORT_FILE = app.activePortFile;
  } else {
    delete env.VMR_BROWSER_ACTIVE_PORT_FILE;
    delete env.VMR_BROWSER_WS_URL;
  }
  setupNodeWrapper(env, { ...app, platform });
  setupNodeModules(env, app);
  return env;
}

function setupNodeModules(env: NodeJS.ProcessEnv, app: ApplicationFacts): void {
  const root = app.isPackaged ? join(app.resourcesDir, 'app.asar.unpacked') : app.projectDir;
  for (const { name, envVar, relativePath } of LS_NODE_MODULES) {
    env[envVar] = join(root, 'node_modules', name, ...relativePath);
  }
}
