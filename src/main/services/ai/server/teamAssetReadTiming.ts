/** Logs one line of timings for each batch read of team assets, if the collaboration diagnostics are switched on. */
const MAX_SPAN_MS = 300_000;
const MAX_HEADER_LENGTH = 1024;
const SERVER_SPANS = ['auth', 'db', 'sign', 'total'] as const;

/** Times at the start, after getting the token, after the response headers and after reading the body. */
export type ReadMarks = readonly [started: number, tokenReady: number, headersReceived: number, bodyRead: number];

export function logTeamAssetReadTiming(marks: ReadMarks, serverTiming: string | null): void {
  if (process.env.VITE_BOARD_COLLAB_PERF_DIAGNOSTICS_ENABLED !== '1') return;
  console.log('[team-asset-request-timing]', JSON.stringify(teamAssetReadTiming(marks, serverTiming)));
}

export function teamAssetReadTiming([started, token, headers, body]: ReadMarks, serverTiming: string | null) {
  const [serverAuthMs, serverDbMs, serverSignMs, serverTotalMs] = serverSpans(serverTiming ?? '');
  return {
    sessionMs: span(started, token),
    httpMs: span(token, headers),
    bodyMs: span(headers, body),
    totalMs: span(started, body),
    serverAuthMs,
    serverDbMs,
    serverSignMs,
    serverTotalMs,
  };
}

function span(from: number, to: number): number {
  return Math.min(Math.max(Math.round(to - from), 0), MAX_SPAN_MS);
}

/** Returns all four values or none. The header may contain entries of other servers as well. */
function serverSpans(header: string): (number | null)[] {
  const entries = header.length > MAX_HEADER_LENGTH ? [] : header.split(',').map((entry) => entry.trim());
  const spans = SERVER_SPANS.map((name) => {
    const durations = entries.flatMap((entry) => new RegExp(`^team-${name};dur=(\\d{1,6})$`).exec(entry)?.[1] ?? []);
    return durations.length === 1 ? Number(durations[0]) : Number.NaN;
  });
  return spans.every((value) => value <= MAX_SPAN_MS) ? spans : spans.map(() => null);
}
