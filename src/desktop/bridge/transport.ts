import type { Data, Off } from '../contract.ts';
import type { Codec } from './codec.ts';

/** What the script before a page finds as `transport`. */
export interface Transport {
  invoke(channel: string, ...args: Data[]): Promise<Data>;
  send(channel: string, ...args: Data[]): void;
  /** The page stands still until the answer is there. */
  sendSync(channel: string, ...args: Data[]): Data;
  on(channel: string, listener: (...args: Data[]) => void): Off;
  /** Where a dropped or chosen file lies; empty for a file that a script made. */
  pathForFile(file: File): string;
}

export interface TransportSettings {
  /** Where the bridge is reached below the page's own address. */
  path: string;
  /** Proves which window speaks. */
  token: string;
}

export type FromPage =
  | ['invoke', id: number, channel: string, args: Data[]]
  | ['send', channel: string, args: Data[]]
  | ['files', id: number, name: string];

export type ToPage =
  | ['message', channel: string, args: Data[]]
  | ['answer', id: number, value: Data]
  | ['failure', id: number, message: string, code: Data];

/**
 * The page's end of the bridge. Pages get this function as text, so it must not use anything from outside. What the
 * token passes through later is taken from the globals now, before a script of the page could put its own there.
 */
export function openTransport({ path, token }: TransportSettings, codec: Codec): Transport {
  const { apply } = Reflect;
  const { open, setRequestHeader, overrideMimeType, send: sendRequest } = XMLHttpRequest.prototype;
  const Request = XMLHttpRequest;
  const query = `?document=${crypto.randomUUID()}&address=${encodeURIComponent(location.href)}`;
  const pending = new Map<number, { resolve(value: Data): void; reject(error: Error): void }>();
  const listeners = new Map<string, Set<(...args: Data[]) => void>>();
  const paths = new WeakMap<File, string>();
  let lastId = 0;

  const socket = new WebSocket(`ws://${location.host}${path}${query}`, token);
  const { send: sendFrame } = socket;
  const opened = new Promise<void>((resolve) => socket.addEventListener('open', () => resolve()));
  let isOpen = false;
  void opened.then(() => {
    isOpen = true;
  });
  socket.binaryType = 'arraybuffer';
  socket.addEventListener('message', ({ data }) => receive(codec.decode(new Uint8Array(data)) as ToPage));
  socket.addEventListener('close', () => {
    for (const { reject } of pending.values()) reject(failure('bridge_closed'));
    pending.clear();
  });

  function failure(message: string, code?: Data): Error {
    return Object.assign(new Error(message), code === undefined ? {} : { code });
  }

  function receive(message: ToPage) {
    if (message[0] === 'message') {
      const [, channel, args] = message;
      for (const listener of [...(listeners.get(channel) ?? [])]) listener(...args);
      return;
    }
    const call = pending.get(message[1]);
    pending.delete(message[1]);
    if (message[0] === 'answer') call?.resolve(message[2]);
    else call?.reject(failure(message[2], message[3]));
  }

  function post(message: FromPage) {
    // Encoded now: the caller may change its objects afterwards.
    const frame = codec.encode(message);
    if (isOpen) apply(sendFrame, socket, [frame]);
    else void opened.then(() => apply(sendFrame, socket, [frame]));
  }

  function call(message: (id: number) => FromPage): Promise<Data> {
    return new Promise((resolve, reject) => {
      if (socket.readyState > socket.OPEN) throw failure('bridge_closed');
      lastId += 1;
      post(message(lastId));
      pending.set(lastId, { resolve, reject });
    });
  }

  /** The program finds the files under a global name that exists only while it looks. */
  async function learnPaths(files: File[]) {
    const unknown = files.filter((file) => !paths.has(file));
    if (unknown.length === 0) return;
    const name = `files-${crypto.randomUUID()}`;
    Object.defineProperty(window, name, { value: unknown, configurable: true });
    const found = (await call((id) => ['files', id, name]).catch(() => [])) as string[];
    Reflect.deleteProperty(window, name);
    unknown.forEach((file, index) => {
      paths.set(file, found[index] ?? '');
    });
  }

  /**
   * Paths are asked for, but `pathForFile` answers at once. So an event that brings files waits until their paths are
   * known and then happens anew.
   */
  function delay(event: Event, files: File[], again: () => Event) {
    if (!event.isTrusted || files.length === 0) return;
    event.stopImmediatePropagation();
    event.preventDefault();
    const { target } = event;
    void learnPaths(files).then(() => target?.dispatchEvent(again()));
  }

  function onFilesChosen(event: Event) {
    const { target } = event;
    if (!(target instanceof HTMLInputElement) || target.type !== 'file') return;
    delay(event, [...(target.files ?? [])], () => new Event(event.type, event));
  }
  addEventListener('input', onFilesChosen, true);
  addEventListener('change', onFilesChosen, true);
  addEventListener(
    'drop',
    (event) => {
      const files = [...(event.dataTransfer?.files ?? [])];
      const dataTransfer = new DataTransfer();
      for (const file of files) dataTransfer.items.add(file);
      for (const type of event.dataTransfer?.types ?? []) {
        if (type !== 'Files') dataTransfer.setData(type, event.dataTransfer?.getData(type) ?? '');
      }
      const { bubbles, cancelable, composed, clientX, clientY, screenX, screenY } = event;
      const { ctrlKey, shiftKey, altKey, metaKey, button, buttons } = event;
      const position = { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey, button, buttons };
      delay(event, files, () => new DragEvent('drop', { bubbles, cancelable, composed, ...position, dataTransfer }));
    },
    true,
  );

  return {
    invoke: (channel, ...args) => call((id) => ['invoke', id, channel, args]),
    send: (channel, ...args) => post(['send', channel, args]),
    sendSync(channel, ...args) {
      const request = new Request();
      apply(open, request, ['POST', path + query, false]);
      apply(setRequestHeader, request, ['X-Bridge-Token', token]);
      // A blocking request gives text only; this character set keeps every byte.
      apply(overrideMimeType, request, ['text/plain; charset=x-user-defined']);
      apply(sendRequest, request, [codec.encode([channel, args])]);
      if (request.status !== 200) throw failure('bridge_refused');
      const answer = codec.decode(Uint8Array.from(request.responseText, (letter) => letter.charCodeAt(0))) as ToPage;
      if (answer[0] === 'failure') throw failure(answer[2], answer[3]);
      return answer[2] as Data;
    },
    on(channel, listener) {
      const group = listeners.get(channel) ?? new Set();
      listeners.set(channel, group.add(listener));
      return () => group.delete(listener);
    },
    pathForFile: (file) => paths.get(file) ?? '',
  };
}
