/**
 * Appends the version and the supported features of this program to the authentication message. Servers that don't know
 * this extension ignore it.
 */
import { createDecoder, hasContent, readVarString, readVarUint } from 'lib0/decoding';
import { createEncoder, toUint8Array, writeUint8Array, writeVarString, writeVarUint } from 'lib0/encoding';

/** Optional server messages that this program understands. */
export const DESKTOP_COLLABORATION_FEATURES = ['save-refusal/1', 'canvas-list/1'] as const;
const HELLO_VERSION_PATTERN = /^\d{1,4}\.\d{1,4}\.\d{1,6}(?:[-+][0-9A-Za-z.-]{1,64})?$/;

const AUTHENTICATION = 2;
const TOKEN = 0;

/** Returns null for an invalid version. The server then uses the user agent. */
export function encodeDesktopClientHello(version: unknown): string | null {
  if (typeof version !== 'string' || !HELLO_VERSION_PATTERN.test(version)) return null;
  return JSON.stringify({
    tarvexbrdClient: 1,
    platform: 'desktop',
    version,
    features: DESKTOP_COLLABORATION_FEATURES,
  });
}

/** The standard authentication message of the protocol. */
export function tokenMessage(documentName: string, token: string): Uint8Array {
  const encoder = createEncoder();
  writeVarString(encoder, documentName);
  writeVarUint(encoder, AUTHENTICATION);
  writeVarUint(encoder, TOKEN);
  writeVarString(encoder, token);
  return toUint8Array(encoder);
}

/** Returns all other messages unchanged. */
export function appendClientHelloToAuthMessage<Message>(
  message: Message,
  helloJson: string | null,
): Message | Uint8Array {
  if (!(message instanceof Uint8Array) || helloJson === null || !isBareTokenMessage(message)) return message;
  const encoder = createEncoder();
  writeUint8Array(encoder, message);
  writeVarString(encoder, helloJson);
  return toUint8Array(encoder);
}

function isBareTokenMessage(message: Uint8Array): boolean {
  try {
    const decoder = createDecoder(message);
    readVarString(decoder);
    if (readVarUint(decoder) !== AUTHENTICATION || readVarUint(decoder) !== TOKEN) return false;
    readVarString(decoder);
    return !hasContent(decoder);
  } catch {
    // Too short to be an authentication message.
    return false;
  }
}
