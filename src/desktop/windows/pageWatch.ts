import { pageCall } from '../pageScript.ts';
import { BLANK_PATH } from '../pages/pageServer.ts';

/** Events that the program observes inside a page, independently of the page's own scripts. */
export type PageNotice =
  | { kind: 'focus' | 'blur' | 'placement' }
  | { kind: 'key'; key: string; control: boolean; shift: boolean; alt: boolean; meta: boolean }
  | { kind: 'link'; url: string };

/** An isolated world: the page's own scripts can neither see nor change it. */
export const WATCH_WORLD = 'tarvexbrd-watch';
export const NOTICE_BINDING = 'tarvexbrdNotice';

export function watchScript(): string {
  return pageCall(watchPage, NOTICE_BINDING, BLANK_PATH);
}

function watchPage(binding: string, blankPath: string) {
  if (window !== top || location.pathname.startsWith(blankPath)) return;
  const report = (notice: PageNotice) => {
    // The browser may add the binding only after this script has started.
    const notify = Reflect.get(window, binding) as ((notice: string) => void) | undefined;
    notify?.(JSON.stringify(notice));
  };

  /** Browser shortcuts, which must not work in the windows of a program. */
  const browserKeys = {
    plain: 'F1 F3 F5 F6 F7 F11 F12',
    alt: 'ArrowLeft ArrowRight Home d e f',
    command: 'd e f g h j k l n o p r s t u w 0 1 2 3 4 5 6 7 8 9 + - = F4 F5 PageUp PageDown',
    commandShift: 'a b c d g i j m n o p r t w Delete',
  };
  const isMac = navigator.userAgent.includes('Macintosh');

  function isRichText(target: EventTarget | null): boolean {
    return target instanceof HTMLElement && target.isContentEditable;
  }

  function isTextField(target: EventTarget | null): boolean {
    return target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement || isRichText(target);
  }

  /** With Korean input, the key can be "ㄱ". The browser then finds its shortcut by the position on the keyboard. */
  function nameOf({ key, code }: KeyboardEvent): string {
    if (/^[ㄱ-ㅣ]$/.test(key)) return code.replace('Key', '').toLowerCase();
    return key.length > 1 ? key : key.toLowerCase();
  }

  function isBrowserKey(event: KeyboardEvent): boolean {
    const { ctrlKey, metaKey, altKey, shiftKey, target } = event;
    const isCommand = isMac ? metaKey : ctrlKey;
    // On a Mac, the arrow keys with Alt move the caret by a word.
    const group = isCommand ? (shiftKey ? 'commandShift' : 'command') : altKey && !isMac ? 'alt' : 'plain';
    const name = nameOf(event);
    const isUnderline = name === 'u' && isRichText(target);
    return !isUnderline && browserKeys[group].split(' ').includes(name);
  }

  /** Runs `act` after the page's own listeners, and only if none of them handled the event. */
  function afterPage(event: Event, act: () => void) {
    const places = event.composedPath();
    const listener = (current: Event) => {
      // Many text fields of the page stop the event, so that it never arrives at the window.
      const isLast = event.cancelBubble || event.currentTarget === places.at(-1);
      if (current === event && !isLast) return;
      for (const place of places) place.removeEventListener(event.type, listener);
      if (current === event && !event.defaultPrevented) act();
    };
    for (const place of places) place.addEventListener(event.type, listener);
  }

  // Makes the browser ask before every close, so that the program can decide.
  addEventListener('beforeunload', (event) => event.preventDefault());
  addEventListener('focus', () => report({ kind: 'focus' }));
  addEventListener('blur', () => report({ kind: 'blur' }));
  addEventListener('resize', () => report({ kind: 'placement' }));
  document.addEventListener('visibilitychange', () => report({ kind: 'placement' }));

  addEventListener(
    'keydown',
    (event) => {
      const { key, ctrlKey: control, shiftKey: shift, altKey: alt, metaKey: meta } = event;
      if (isBrowserKey(event)) afterPage(event, () => event.preventDefault());
      // Keys that type text are not reported, for privacy.
      if (key.length > 1 || control || alt || meta) report({ kind: 'key', key, control, shift, alt, meta });
    },
    true,
  );

  // Blocks the browser's context menu, except in text fields, where it offers paste and spelling.
  addEventListener(
    'contextmenu',
    (event) => {
      if (!isTextField(event.target)) afterPage(event, () => event.preventDefault());
    },
    true,
  );

  /** Without this, a link that opens a new window would show a browser window for a moment. */
  function onClick(event: MouseEvent) {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (!link?.href) return;
    const elsewhere =
      event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey || isOtherWindow(link.target);
    if (!elsewhere || event.button === 2) return;
    afterPage(event, () => {
      event.preventDefault();
      report({ kind: 'link', url: link.href });
    });
  }
  function isOtherWindow(target: string) {
    return target !== '' && !['_self', '_top', '_parent'].includes(target.toLowerCase());
  }
  addEventListener('click', onClick, true);
  addEventListener('auxclick', onClick, true);
}
