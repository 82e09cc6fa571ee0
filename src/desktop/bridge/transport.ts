import type { Data, Off } from '../contract.ts';
import type { Codec } from './codec.ts';

/** The object that the pre-page script finds as `transport`. */
export interface Transport {
  invoke(channel: string, ...args: Data[]): Promise<Data>;
  send(channel: string, ...args: Data[]): void;
  /** Blocks the page until the answer has arrived. */
  sendSync(channel: string, ...args: Data[]): Data;
  on(channel: string, listener: (...args: Data[]) => void): Off;
  /** Returns the path of a dropped or chosen file, or an empty string for a file that a script created. */
  pathForFile(file: File): string;
}

export interface TransportSettings {
  /** Path of the bridge on the page's own origin. */
  path: string;
  /** Identifies the window that sends the message. */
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
 * The page's end of the bridge. The function is sent to pages as source text, so it must not use anything from outside
 * its body. It saves references to the built-in functions that handle the token, because a script of the page could
 * replace the globals later.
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
    // The message is encoded immediately, because the caller may change its objects after this call.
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

  /**
   * The main process reads the files from a global variable that exists only during this request. If there are folders,
   * it replaces them by the files in them, and puts all files into `input`. Returns the files that the page gets.
   */
  async function requestPaths(files: File[], input?: HTMLInputElement): Promise<File[]> {
    const unknown = files.filter((file) => !paths.has(file));
    if (unknown.length === 0) return files;
    const name = `files-${crypto.randomUUID()}`;
    Object.defineProperty(window, name, { value: Object.assign([...unknown], { input }), configurable: true });
    const found = (await call((id) => ['files', id, name]).catch(() => [])) as string[];
    Reflect.deleteProperty(window, name);
    const inFolders = [...(input?.files ?? [])];
    (inFolders.length > 0 ? inFolders : unknown).forEach((file, index) => {
      paths.set(file, found[index] ?? '');
    });
    return inFolders.length > 0 ? inFolders : files;
  }

  /**
   * `pathForFile` is synchronous, but paths have to be requested from the main process. So an event that carries files
   * is stopped, and dispatched again once their paths are known.
   */
  function defer(event: Event, files: File[], again: (files: File[]) => Event, input?: HTMLInputElement) {
    if (!event.isTrusted || files.length === 0) return;
    event.stopImmediatePropagation();
    event.preventDefault();
    const { target } = event;
    void requestPaths(files, input).then((read) => receiverOf(event, target)?.dispatchEvent(again(read)));
  }

  /**
   * While the paths were requested, the page may have changed. The drop would be lost if it went to a removed element, or
   * to the empty page in which an editor has appeared meanwhile.
   */
  function receiverOf(event: Event, target: EventTarget | null): EventTarget | null {
    if (!(event instanceof DragEvent && target instanceof Node)) return target;
    const below = document.elementFromPoint(event.clientX, event.clientY) ?? document.body;
    return !target.isConnected || target.contains(below) ? below : target;
  }

  function onFilesChosen(event: Event) {
    const { target } = event;
    if (!(target instanceof HTMLInputElement) || target.type !== 'file') return;
    defer(event, [...(target.files ?? [])], () => new Event(event.type, event));
  }
  addEventListener('input', onFilesChosen, true);
  addEventListener('change', onFilesChosen, true);
  addEventListener(
    'drop',
    (event) => {
      const files = [...(event.dataTransfer?.files ?? [])];
      const dataTransfer = new DataTransfer();
      for (const type of event.dataTransfer?.types ?? []) {
        if (type !== 'Files') dataTransfer.setData(type, event.dataTransfer?.getData(type) ?? '');
      }
      const { bubbles, cancelable, composed, clientX, clientY, screenX, screenY } = event;
      const { ctrlKey, shiftKey, altKey, metaKey, button, buttons } = event;
      const position = { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey, button, buttons };
      const again = (read: File[]) => {
        for (const file of read) dataTransfer.items.add(file);
        return new DragEvent('drop', { bubbles, cancelable, composed, ...position, dataTransfer });
      };
      // Users also drop folders of photos. Most pages can only use the files in them.
      const takesFolders = event.target instanceof Element && event.target.closest('[data-takes-folders]') !== null;
      const input = Object.assign(document.createElement('input'), { type: 'file', multiple: true });
      defer(event, files, again, takesFolders ? undefined : input);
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
      // A synchronous request can only return text. This character set preserves every byte.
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
