/**
 * The server answers a repeated key with what it took the first time. So the same words sent again keep their key, and
 * changed ones get their own.
 */
export function createRequestKeys(newKey = () => crypto.randomUUID()): (content: object) => string {
  let held = { content: '', key: '' };
  return (content) => {
    const text = JSON.stringify(content);
    if (text !== held.content) held = { content: text, key: newKey() };
    return held.key;
  };
}
