import type { RequestListener } from 'node:http';
import type { MessageInitShape } from '@bufbuild/protobuf';
import { connectNodeAdapter } from '@connectrpc/connect-node';
import { HostBridgeService, type UpdateStatusSchema } from './proto/gen/host_bridge_pb.js';

type UpdateStatus = MessageInitShape<typeof UpdateStatusSchema>;

export interface HostBridgeOptions {
  getUpdateStatus: () => UpdateStatus | Promise<UpdateStatus>;
  /** Does the next step of an update. Returns whether that was possible. */
  applyUpdate: () => boolean | Promise<boolean>;
}

/** The RPC service that the language server calls. */
export function hostBridgeService(options: HostBridgeOptions): RequestListener {
  return connectNodeAdapter({
    grpc: false,
    grpcWeb: false,
    routes: ({ service }) =>
      service(HostBridgeService, {
        getUpdateStatus: async () => ({ status: await options.getUpdateStatus() }),
        applyUpdate: async () => ({ accepted: await options.applyUpdate() }),
      }),
  });
}
