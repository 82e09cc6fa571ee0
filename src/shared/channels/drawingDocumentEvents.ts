import type { DrawingServerStatus } from '../drawing/serverStatus.ts';

export interface DrawingDocumentEvents {
  'drawing-document:server-status-changed': DrawingServerStatus;
}
