export interface DrawingDocumentEvents {
  'drawing-document:server-status-changed': unknown;
}
