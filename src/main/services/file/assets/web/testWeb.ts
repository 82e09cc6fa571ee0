/** For tests: a local server that simulates the whole web. */
import { request as requestHttp, type Server } from 'node:http';
import type { RequestOptions, request as requestHttps } from 'node:https';
import type { AddressInfo } from 'node:net';

/**
 * Sends requests to the test server that would go to the checked address, and simulates that the answer comes from
 * there.
 */
export function requestFrom(server: Server, answeringAddress?: string): typeof requestHttps {
  const request = ({ hostname, lookup, ...options }: RequestOptions) => {
    let vetted: unknown;
    lookup?.('', {}, (_error, address) => {
      vetted = address;
    });
    const { port } = server.address() as AddressInfo;
    const headers = { ...options.headers, host: hostname ?? '' };
    const call = requestHttp({ ...options, host: '127.0.0.1', port, headers });
    return call.prependListener('response', (response) => {
      Object.defineProperty(response.socket, 'remoteAddress', { value: answeringAddress ?? vetted });
    });
  };
  return request as typeof requestHttps;
}
