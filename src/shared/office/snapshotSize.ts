/**
 * Returns the length of the value as PostgreSQL prints it, which adds a space after every ":" and "," between values.
 */
export function jsonbTextBytes(value: unknown): number {
  const text = JSON.stringify(value);
  let bytes = new TextEncoder().encode(text).length;
  let isString = false;
  for (let index = 0; index < text.length; index += 1) {
    const code = text.charCodeAt(index);
    if (code === QUOTE) isString = !isString;
    else if (isString && code === BACKSLASH) index += 1;
    else if (!isString && (code === COLON || code === COMMA)) bytes += 1;
  }
  return bytes;
}

const QUOTE = 34;
const COMMA = 44;
const COLON = 58;
const BACKSLASH = 92;
