import { useSyncExternalStore } from 'react';

export interface StoredChoice<Value extends string> {
  /** The value that the user chose, or 'system'. */
  choice(): Value | 'system';
  /** The value in effect. */
  value(): Value;
  choose(choice: Value | 'system'): void;
  /** Also called if another window changed the setting, or if the system changed. */
  subscribe(listener: () => void): () => void;
}

/** A setting of this computer that follows the system until the user chooses a value. */
export function createStoredChoice<Value extends string>(options: {
  key: string;
  values: readonly Value[];
  system: () => Value;
  watchSystem?: (changed: () => void) => void;
  storage?: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
}): StoredChoice<Value> {
  const { key, values, system, storage = localStorage } = options;
  const listeners = new Set<() => void>();
  const notify = () => {
    for (const listener of [...listeners]) listener();
  };
  const stored = () => values.find((value) => value === storage.getItem(key));

  options.watchSystem?.(() => {
    if (!stored()) notify();
  });
  globalThis.addEventListener?.('storage', (event) => {
    if (event.key === key || event.key === null) notify();
  });

  return {
    choice: () => stored() ?? 'system',
    value: () => stored() ?? system(),
    choose(choice) {
      if (choice === 'system') storage.removeItem(key);
      else storage.setItem(key, choice);
      notify();
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

export function useStoredChoice<Value extends string>(setting: StoredChoice<Value>) {
  return {
    choice: useSyncExternalStore(setting.subscribe, setting.choice),
    value: useSyncExternalStore(setting.subscribe, setting.value),
    choose: setting.choose,
  };
}
