import { IPC_CHANNELS } from '../../shared/constants/ipcChannels.ts';
import { codedError, codeOf, messageOf } from '../../shared/errors/codedError.ts';
import { isNetworkFailure } from '../utils/http.ts';

const OWN_CODE = /^[a-z][a-z0-9]*(?:[_:-][a-z0-9]+)+$/;
/** Error codes of the operating system, for example ENOSPC. Pages use them to report a full disk or a missing file. */
const SYSTEM_CODE = /^E(?!RR_)[A-Z0-9]+$/;

const AREAS = new Map<string, string>(
  Object.entries(IPC_CHANNELS).flatMap(([group, channels]) =>
    Object.values(channels).map((channel) => [channel, group.toLowerCase()] as const),
  ),
);

/** Returns the error that rejects a page's call when its handler throws. */
export function failureForPage(channel: string, error: unknown): Error {
  const text = errorTextForPage(error, `${AREAS.get(channel) ?? 'channel'}_request_failed`);
  // Errors that this program has created keep their message and their code.
  if (error instanceof Error && (text === error.message || OWN_CODE.test(codeOf(error) ?? ''))) return error;
  console.error(`[ipc] ${channel} failed:`, error);
  return codedError(text);
}

/**
 * Returns the error text that a page may see: the error's code, by which the page explains it, or a message written by
 * this program if there is no code. Messages of the runtime, the database and the file system are replaced by a code:
 * they mean nothing to a user, and they would show paths and SQL to any script in the page.
 */
export function errorTextForPage(error: unknown, fallback: string): string {
  const code = codeOf(error) ?? '';
  const message = messageOf(error);
  if (OWN_CODE.test(message)) return message;
  if (error instanceof Error && OWN_CODE.test(code)) return code;
  if (error instanceof Error && error.name === 'Error' && !code && message) return message;
  if (SYSTEM_CODE.test(code)) return code;
  return isNetworkFailure(error) ? 'network_unavailable' : fallback;
}
