/**
 * Creates request keys. Unchanged content keeps its key, so that the server recognizes a repeated request; changed
 * content gets a new key.
 */
export function createRequestKeys(newKey = () => crypto.randomUUID()): (content: object) => string {
  let held = { content: '', key: '' };
  return (content) => {
    const text = JSON.stringify(content);
    if (text !== held.content) held = { content: text, key: newKey() };
    return held.key;
  };
}
