/**
 * Adds the newer JavaScript functions that browsers from 2023 lack. Guest links and tours are opened in any browser, and
 * older phones no longer get a new one.
 */
add(Map, {
  groupBy<Item, Key>(items: Iterable<Item>, keyOf: (item: Item, index: number) => Key): Map<Key, Item[]> {
    const groups = new Map<Key, Item[]>();
    for (const [index, item] of [...items].entries()) {
      const key = keyOf(item, index);
      const group = groups.get(key);
      if (group) group.push(item);
      else groups.set(key, [item]);
    }
    return groups;
  },
});
add(Promise, {
  withResolvers() {
    const functions = {};
    const promise = new Promise((resolve, reject) => Object.assign(functions, { resolve, reject }));
    return { promise, ...functions };
  },
});
add(RegExp, { escape: (text: string) => text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&') });
add(Set.prototype, {
  difference(this: Set<unknown>, other: ReadonlySet<unknown>) {
    return new Set([...this].filter((value) => !other.has(value)));
  },
  isSubsetOf(this: Set<unknown>, other: ReadonlySet<unknown>) {
    return [...this].every((value) => other.has(value));
  },
});
add(Document.prototype, {
  caretPositionFromPoint(this: Document, x: number, y: number) {
    const range = this.caretRangeFromPoint(x, y);
    return range && { offsetNode: range.startContainer, offset: range.startOffset };
  },
});
add(Intl, { Segmenter: PlainSegmenter });
add(URL, {
  parse(address: string, base?: string) {
    try {
      return new URL(address, base);
    } catch {
      return null;
    }
  },
  canParse: (address: string, base?: string) => URL.parse(address, base) !== null,
});
add(String.prototype, {
  isWellFormed(this: string) {
    return !/\p{Surrogate}/u.test(this);
  },
  toWellFormed(this: string) {
    return this.replace(/\p{Surrogate}/gu, '\ufffd');
  },
});
add(Uint8Array.prototype, {
  toBase64(this: Uint8Array) {
    return btoa(Array.from(this, (byte) => String.fromCharCode(byte)).join(''));
  },
});
add(Uint8Array, { fromBase64: (text: string) => Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0)) });

/** Splits emojis that consist of several code points, unlike the original. */
function PlainSegmenter(_language?: string, { granularity }: Intl.SegmenterOptions = {}) {
  const parts = granularity === 'word' ? /[\p{L}\p{M}\p{N}]+|[^\p{L}\p{M}\p{N}]+/gu : /./gsu;
  return {
    segment(text: string) {
      const segments = Array.from(text.matchAll(parts), ({ 0: segment, index }) => {
        return { segment, index, isWordLike: /^[\p{L}\p{N}]/u.test(segment) };
      });
      const containing = (at: number) =>
        segments.find(({ segment, index }) => index <= at && at < index + segment.length);
      return Object.assign(segments, { containing });
    },
  };
}

function add(target: object, functions: Readonly<Record<string, unknown>>): void {
  for (const [name, value] of Object.entries(functions)) {
    if (!(name in target)) Object.defineProperty(target, name, { value, configurable: true, writable: true });
  }
}
