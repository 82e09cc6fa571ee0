/**
 * What the desktop tells the collaboration server of itself, appended to the message that authenticates it. A server
 * that knows nothing of it stops reading at the token.
 */
import { createDecoder, hasContent, readVarString, readVarUint } from 'lib0/decoding';
import { createEncoder, toUint8Array, writeUint8Array, writeVarString, writeVarUint } from 'lib0/encoding';

/** The notices that this program reads. */
export const DESKTOP_COLLABORATION_FEATURES = ['save-refusal/1', 'canvas-list/1'] as const;
const HELLO_VERSION_PATTERN = /^\d{1,4}\.\d{1,4}\.\d{1,6}(?:[-+][0-9A-Za-z.-]{1,64})?$/;

const AUTHENTICATION = 2;
const TOKEN = 0;

/** Null for a version that the server could not read; it then goes by the user agent. */
export function encodeDesktopClientHello(version: unknown): string | null {
  if (typeof version !== 'string' || !HELLO_VERSION_PATTERN.test(version)) return null;
  return JSON.stringify({
    tarvexbrdClient: 1,
    platform: 'desktop',
    version,
    features: DESKTOP_COLLABORATION_FEATURES,
  });
}

/** The message that authenticates a client, as every server reads it. */
export function tokenMessage(documentName: string, token: string): Uint8Array {
  const encoder = createEncoder();
  writeVarString(encoder, documentName);
  writeVarUint(encoder, AUTHENTICATION);
  writeVarUint(encoder, TOKEN);
  writeVarString(encoder, token);
  return toUint8Array(encoder);
}

/** Every other message is answered as it came. */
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
    // Cut short: not a message of ours.
    return false;
  }
}
