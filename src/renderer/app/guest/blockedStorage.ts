/**
 * Replaces the storage of browsers that block it, which they do together with cookies. There, every access throws an
 * error. Must be imported before all other modules, because some of them read the storage while they load.
 */
for (const name of ['localStorage', 'sessionStorage'] as const) {
  if (!isAvailable(name)) Object.defineProperty(globalThis, name, { value: createMemoryStorage() });
}

function isAvailable(name: 'localStorage' | 'sessionStorage'): boolean {
  try {
    return Boolean(globalThis[name]);
  } catch {
    return false;
  }
}

function createMemoryStorage(): Pick<Storage, 'getItem' | 'setItem' | 'removeItem'> {
  const values = new Map<string, string>();
  return {
    getItem: (key) => values.get(key) ?? null,
    setItem: (key, value) => void values.set(key, value),
    removeItem: (key) => void values.delete(key),
  };
}
