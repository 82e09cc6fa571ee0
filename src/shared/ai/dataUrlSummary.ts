/** Shortens a data URL for logs: "data:image/png;base64,<base64:1000 chars>". Returns any other value unchanged. */
export function summarizeDataUrl<Value>(value: Value): Value | string {
  if (typeof value !== 'string' || !value.startsWith('data:')) return value;
  const comma = value.indexOf(',');
  return `${comma < 0 ? 'data:' : value.slice(0, comma + 1)}<base64:${value.length} chars>`;
}
