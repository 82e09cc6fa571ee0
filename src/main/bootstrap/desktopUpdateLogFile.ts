/** The log of the updater: unchanged on the console, and masked in a small file on the user's computer. */
import { type LocalFileStorage, localFileStorageService } from '../services/storage/localFileStorageService.ts';
import { appendToRotatingLog } from '../utils/rotatingLog.ts';

export const UPDATE_LOG_FILE = 'desktop-update.log';
export const UPDATE_LOG_MAX_BYTES = 1024 * 1024;
const UPDATE_LOG_MAX_LINE = 2000;

const LEVELS = ['info', 'warn', 'error', 'debug'] as const;
type Level = (typeof LEVELS)[number];
export type UpdateLog = Readonly<Record<Level, (...parts: unknown[]) => void>>;

export interface UpdateLogOptions {
  /** Called at every write. */
  getDirectory(): string;
  homeDirectory?: string;
  fileSystem?: LocalFileStorage;
  console?: Partial<UpdateLog>;
  now?: () => Date;
}

export function createUpdateLogFile({
  getDirectory,
  homeDirectory = '',
  fileSystem = localFileStorageService,
  console: forward = {},
  now = () => new Date(),
}: UpdateLogOptions): UpdateLog {
  let disabled = false;

  function write(level: Level, parts: unknown[]): void {
    const message = sanitizeUpdateLogLine(parts.map(textOfPart).join(' '), { homeDirectory });
    const log = { folder: getDirectory(), name: UPDATE_LOG_FILE, maxBytes: UPDATE_LOG_MAX_BYTES };
    appendToRotatingLog(log, `${now().toISOString()} ${level.toUpperCase()} ${message}`, fileSystem);
  }

  function operation(level: Level) {
    return (...parts: unknown[]): void => {
      try {
        forward[level]?.(...parts);
      } catch {
        // Ignore console errors: the file is the more reliable log.
      }
      if (disabled) return;
      try {
        write(level, parts);
      } catch {
        // Stop writing after an error, so that a full disk does not slow down every later step of the update.
        disabled = true;
      }
    };
  }

  return Object.freeze({
    info: operation('info'),
    warn: operation('warn'),
    error: operation('error'),
    debug: operation('debug'),
  });
}

const WEB_QUERY = /(https?:\/\/[^\s"'#?]*\?)[^\s"'#]*/gi;
const SECRET_VALUE =
  /\b(token|secret|signature|password|authorization|apikey|api-key|api_key|sig)\b(["']?\s*[:=]\s*["']?)(?:(?:bearer|basic|token)\s+)?[^\s"',;&]+/gi;

export function sanitizeUpdateLogLine(text: string, { homeDirectory = '' } = {}): string {
  const line = text
    .replace(homePattern(homeDirectory), '~')
    .replace(WEB_QUERY, '$1…')
    .replace(SECRET_VALUE, '$1$2[redacted]')
    .replace(/\s*[\r\n]+\s*/g, ' | ');
  return line.length > UPDATE_LOG_MAX_LINE ? `${line.slice(0, UPDATE_LOG_MAX_LINE)}…` : line;
}

/** Matches the folder with either path separator, also when JSON has doubled the backslashes. */
function homePattern(homeDirectory: string): RegExp {
  const pieces = homeDirectory.length < 3 ? [] : homeDirectory.split(/[/\\]+/).filter(Boolean);
  return pieces.length === 0 ? /(?!)/ : new RegExp(pieces.map(RegExp.escape).join('[/\\\\]+'), 'gi');
}

function textOfPart(part: unknown): string {
  if (typeof part === 'string') return part;
  if (part instanceof Error) return `${part.name || 'Error'}: ${part.message}`;
  try {
    return JSON.stringify(part) ?? String(part);
  } catch {
    return String(part);
  }
}
