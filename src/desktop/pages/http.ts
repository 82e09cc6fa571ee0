/** Imported by name it would bring the whole client for `fetch` with it, and the browser would start that much later. */
export const http = process.getBuiltinModule('node:http');
