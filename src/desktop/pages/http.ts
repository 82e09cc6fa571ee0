/** An import of "node:http" would also load Node's `fetch` client, which delays the start of the browser. */
export const http = process.getBuiltinModule('node:http');
