// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest';
import { addToast } from '../../ui/index.ts';
import { followWorkArea } from '../../ui/workArea.ts';
import {
  followOpenedDocuments,
  keepFocusOfTextFields,
  keepInputWhile,
  moveEarlyLine,
  repeatEarlyInput,
} from './earlyInput.ts';

vi.mock('../../ui/index.ts', () => ({ addToast: vi.fn() }));

class FileDrop extends MouseEvent {
  readonly dataTransfer: { types: string[]; files: File[] };
  constructor(type: string, { dataTransfer, ...init }: MouseEventInit & { dataTransfer: FileDrop['dataTransfer'] }) {
    super(type, init);
    this.dataTransfer = dataTransfer;
  }
}
class Transfer {
  types = ['Files'];
  files: File[] = [];
  items = { add: (file: File) => this.files.push(file) };
}
vi.stubGlobal('DragEvent', FileDrop);
vi.stubGlobal('DataTransfer', Transfer);
vi.stubGlobal('ClipboardEvent', class extends Event {});

const photo = new File(['x'], 'oak.png');
const drop = (target: Element) =>
  target.dispatchEvent(
    new FileDrop('drop', { bubbles: true, cancelable: true, dataTransfer: { types: ['Files'], files: [photo] } }),
  );
const open = async (hash: string) => {
  location.hash = hash;
  await vi.waitFor(() => expect(location.hash).toBe(hash));
  await new Promise((resolve) => setTimeout(resolve));
};

followOpenedDocuments();
beforeEach(async () => {
  await open('#/home');
  vi.mocked(addToast).mockClear();
  document.body.innerHTML = '<main></main><section tabindex="-1"></section>';
});

/** Returns the names of the files that the editor receives when it is ready. */
async function received(): Promise<string[]> {
  const editor = document.querySelector('section') as HTMLElement;
  const names: string[] = [];
  editor.addEventListener('drop', (event) => names.push(...[...(event.dataTransfer?.files ?? [])].map((f) => f.name)));
  await repeatEarlyInput(editor);
  return names;
}

test('repeats drops and keys in the order in which they happened', async () => {
  await open('#/board?id=a');
  drop(document.querySelector('main') as Element);
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 't', bubbles: true }));
  const keys: string[] = [];
  document.querySelector('section')?.addEventListener('keydown', ({ key }) => keys.push(key));
  expect(await received()).toEqual(['oak.png']);
  expect(keys).toEqual(['t']);
  expect(document.querySelector('textarea')).toBeNull();
});

test('drops photos only when the editor shows the area in which they are placed', async () => {
  await open('#/board?id=a');
  drop(document.querySelector('main') as Element);
  const editor = document.querySelector('section') as HTMLElement;
  const onDrop = vi.fn();
  editor.addEventListener('drop', onDrop);
  await repeatEarlyInput(editor, { placeDelayMs: 20 });
  expect(onDrop).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(onDrop).toHaveBeenCalledOnce());
});

test('types a word into an editor with shortcuts, instead of choosing tools', async () => {
  await open('#/board?id=a');
  const field = document.querySelector('textarea') as HTMLTextAreaElement;
  for (const key of 'oak') field.dispatchEvent(new KeyboardEvent('keydown', { key, code: key, bubbles: true }));
  field.value = 'oak';
  const editor = document.querySelector('section') as HTMLElement;
  const heard: string[] = [];
  editor.addEventListener('keydown', ({ key }) => heard.push(key));
  const repeated = repeatEarlyInput(editor, { typeWords: (text) => heard.push(text) });
  // The user goes on typing while the editor appears.
  field.value = 'oak floor';
  await repeated;
  expect(heard).toEqual(['oak floor']);
});

test('keeps a text whole, although the editor takes the focus before its end', async () => {
  await open('#/sheets?id=a&sheet=b');
  const field = document.querySelector('textarea') as HTMLTextAreaElement;
  const editor = document.querySelector('section') as HTMLElement;
  field.value = 'Oak 12';
  editor.focus();
  const typed: string[] = [];
  const repeated = repeatEarlyInput(editor, { isWhole: true, type: (text) => typed.push(text) });
  expect(document.activeElement).toBe(field);
  editor.focus();
  expect(document.activeElement).toBe(field);
  field.value = 'Oak 120';
  await repeated;
  expect(typed).toEqual(['Oak 120']);
  expect(document.activeElement).toBe(editor);
});

test.each([
  { key: 'a', focused: 'INPUT' },
  { key: 'Tab', focused: 'SECTION' },
])('leaves the focus in $focused if an editor takes it after the key $key in a title', async ({ key, focused }) => {
  const editor = document.querySelector('section') as HTMLElement;
  const title = document.body.appendChild(document.createElement('input'));
  const stop = keepFocusOfTextFields(editor);
  title.focus();
  title.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  editor.focus();
  await Promise.resolve();
  expect(document.activeElement?.tagName).toBe(focused);
  stop();
});

test('writes a composed title into its field, although the text is ready before the title is complete', async () => {
  await open('#/pages?id=a&page=b');
  const field = document.querySelector('textarea') as HTMLTextAreaElement;
  const title = document.body.appendChild(document.createElement('textarea'));
  document.execCommand = (_command, _hasDialog, text) => {
    title.value += text;
    return true;
  };
  field.dispatchEvent(new Event('compositionstart'));
  const moved = moveEarlyLine(title);
  field.dispatchEvent(new Event('compositionend'));
  const typed: string[] = [];
  const repeated = repeatEarlyInput(document.querySelector('section'), { type: (text) => typed.push(text) });
  field.value = '현장\nOak';
  await Promise.all([moved, repeated]);
  expect([title.value, typed]).toEqual(['현장', ['Oak']]);
});

test('keeps a drop during the creation for the created document only', async () => {
  await keepInputWhile(async () => {
    drop(document.querySelector('main') as Element);
    location.hash = '#/board?id=new';
  });
  await open('#/board?id=new');
  expect(await received()).toEqual(['oak.png']);

  await open('#/board?id=b');
  drop(document.querySelector('main') as Element);
  await open('#/board?id=c');
  expect(addToast).toHaveBeenCalledTimes(1);
  expect(await received()).toEqual([]);
});

test('does not add a drop for a new document to another one that the user opens before', async () => {
  const created = Promise.withResolvers<void>();
  const creation = keepInputWhile(() => created.promise);
  drop(document.querySelector('main') as Element);
  await open('#/board?id=b');
  expect(addToast).toHaveBeenCalledTimes(1);
  created.resolve();
  await creation;
  expect(await received()).toEqual([]);
});

test('keeps keys for the created document out of the open one, unless the user clicks into it again', async () => {
  const open = document.querySelector('section') as HTMLElement;
  const leaveWorkArea = followWorkArea(open);
  const focused: (string | undefined)[] = [];
  const creation = keepInputWhile(async () => {
    // A closed menu returns the focus.
    open.focus();
    focused.push(document.activeElement?.tagName);
    open.dispatchEvent(new MouseEvent('pointerdown', { bubbles: true }));
    open.focus();
    focused.push(document.activeElement?.tagName);
    throw new Error('offline');
  });
  await expect(creation).rejects.toThrow('offline');
  leaveWorkArea();
  expect(focused).toEqual(['TEXTAREA', 'SECTION']);
});

test('keeps a drop for the next document while the previous editor still waits for a pause in typing', async () => {
  await open('#/board?id=a');
  document.querySelector('textarea')?.dispatchEvent(new Event('compositionstart'));
  const previous = received();
  await open('#/board?id=b');
  drop(document.querySelector('main') as Element);
  expect(await previous).toEqual([]);
  expect(await received()).toEqual(['oak.png']);
});

test('lets Tab reach the buttons of a document that could not be opened', async () => {
  await open('#/board?id=a');
  const tab = new KeyboardEvent('keydown', { key: 'Tab', bubbles: true, cancelable: true });
  document.querySelector('textarea')?.dispatchEvent(tab);
  expect(tab.defaultPrevented).toBe(false);
});

test('keeps nothing that the visible page has handled, and tells the user if the creation fails', async () => {
  const main = document.querySelector('main') as Element;
  main.addEventListener('drop', (event) => event.preventDefault(), { once: true });
  const creation = keepInputWhile(async () => {
    drop(main);
    throw new Error('offline');
  });
  await expect(creation).rejects.toThrow('offline');
  await new Promise((resolve) => setTimeout(resolve));
  expect(addToast).not.toHaveBeenCalled();
  await expect(
    keepInputWhile(async () => {
      drop(main);
      throw new Error('offline');
    }),
  ).rejects.toThrow();
  await new Promise((resolve) => setTimeout(resolve));
  expect(addToast).toHaveBeenCalledTimes(1);
});
