import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Duplex } from 'node:stream';
import type { Cloud, CloudUser, Database } from '../contract.ts';

export interface HostedBackEndOptions {
  /** Everything that must outlive the process lies in this folder. */
  folder: string;
  now?: () => number;
  /** Where programs and browsers reach the server. Asked when a link is made, so the port may be found later. */
  address: () => string;
  /** Life of an access token; tests shorten it. */
  accessTokenSeconds?: number;
}

export interface HostedBackEnd {
  readonly database: Database;
  /** The public key that clients send along (`SUPABASE_ANON_KEY`). */
  readonly anonKey: string;
  /** The user of a valid access token whose session still stands; otherwise null. */
  verifyToken(token: string): Promise<CloudUser | null>;
  /** Answers the request, or answers false and leaves it alone when the path is not one of the hosted back end. */
  handleRequest(request: IncomingMessage, response: ServerResponse): Promise<boolean>;
  handleUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): boolean;
  broadcast: Cloud['broadcast'];
  sendMail: Cloud['sendMail'];
  close(): Promise<void>;
}

export async function createHostedBackEnd(_options: HostedBackEndOptions): Promise<HostedBackEnd> {
  throw new Error('The hosted back end is being built.');
}
