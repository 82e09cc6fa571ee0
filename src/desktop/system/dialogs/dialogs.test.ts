/*
 * Tests the system's dialogs with a mocked `run` in place of the real programs, checking both the
 * arguments a program receives and how its exit code and output become an answer. Two tests start
 * real processes, to prove that a dialog ends when it is aborted or when its opener ends. The last
 * group covers the scripted dialogs, which take their answers from the test itself. Most cases go
 * through `createDialogs`, so they also cover its default folder, name shortening and fallback.
 */
import { spawnSync } from 'node:child_process';
import { homedir } from 'node:os';
import { describe, expect, it, vi } from 'vitest';
import type { AppWindow, MessageBox } from '../../contract.ts';
import type { ProgramRun, RunProgram } from '../program.ts';
import { createDialogs } from './dialogs.ts';
import { macPanels } from './macPanels.ts';
import { createScriptedDialogs } from './scriptedDialogs.ts';
import { windowsForms } from './windowsForms.ts';
import { zenity } from './zenity.ts';

/**
 * These answers differ from those of the mocked programs, so seeing one proves that the fallback
 * was asked.
 */
const fallback = { open: async () => ['from the page'], save: async () => 'from the page', message: async () => 77 };

/** Creates dialogs whose program returns the given result; null means that it isn't installed. */
function answering(ended: ProgramRun | null, program = zenity) {
  // A result of null makes `show` return undefined, which leads to the fallback.
  const run = vi.fn<RunProgram>(async () => ended);
  return { run, dialogs: createDialogs({ fallback, program, run }) };
}

/**
 * The default button, the other button used in the tests and the cancel answer have the indexes 0,
 * 1 and 2, so no outcome can pass for another. The markup and the backslash in the message must
 * reach the program unchanged.
 */
const closeQuestion: MessageBox = {
  type: 'question',
  title: 'Tarvexbrd',
  message: '파일 3개를 올리는 중입니다. <b>C:\\new</b>',
  buttons: ['Keep uploading', 'Close', 'Later'],
  defaultId: 0,
  cancelId: 2,
};

describe('zenity', () => {
  // Exit code 12 stands for two outcomes, told apart by the output: a label gives its index, here
  // 1 for `Close`, and no output gives `cancelId`. Code 1 counts as not shown, so the fallback
  // answers 77.
  it.each([
    { pressed: 'the default button', exitCode: 0, output: '', answer: 0 },
    { pressed: 'another button', exitCode: 12, output: 'Close\n', answer: 1 },
    { pressed: 'Escape', exitCode: 12, output: '', answer: 2 },
    { pressed: 'nothing, for want of a display', exitCode: 1, output: '', answer: 77 },
  ])('returns $answer for $pressed', async ({ exitCode, output, answer }) => {
    const { dialogs, run } = answering({ exitCode, output });
    expect(await dialogs.message(closeQuestion)).toBe(answer);
    expect(run.mock.calls[0]![1]).toContain(`--text=${closeQuestion.message}`);
  });

  it('returns the chosen paths, or none', async () => {
    // Two slashes separate the paths; the third already belongs to the second path. The `|` in a
    // file name must not split it.
    const chosen = { exitCode: 0, output: '/a/b c.png///a/d|e.png\n' };
    expect(await answering(chosen).dialogs.open({ multiple: true })).toEqual(['/a/b c.png', '/a/d|e.png']);
    expect(await answering({ exitCode: 0, output: '/a/b.png\n' }).dialogs.save({})).toBe('/a/b.png');
    // A dismissed dialog gives an empty list or null, not undefined, so the fallback must not open
    // a second dialog.
    expect(await answering({ exitCode: 11, output: '' }).dialogs.open({})).toEqual([]);
    expect(await answering({ exitCode: 11, output: '' }).dialogs.save({})).toBeNull();
  });

  it('passes the folder, the filters and the multiple choice to the file dialog', async () => {
    // Both calls use the same `dialogs`, because the last folder is remembered per `createDialogs`
    // call.
    const { dialogs, run } = answering({ exitCode: 0, output: '/a/b.png\n' });
    await dialogs.save({ defaultPath: 'plan.png', filters: [{ name: 'PNG', extensions: ['png'] }] });
    // Without a default path, the folder of `/a/b.png` is used. It gets no closing separator
    // unless `/a` exists as a folder on the machine.
    await dialogs.open({ filters: [{ name: 'All', extensions: ['*'] }] });
    const [saved, opened] = run.mock.calls.map(([, args]) => args);
    expect(saved).toEqual(expect.arrayContaining([`--filename=${homedir()}/plan.png`, '--confirm-overwrite']));
    expect(saved).toContain('--file-filter=PNG | *.[pP][nN][gG]');
    // The next dialog opens in the last folder from which the user chose something.
    expect(opened).toEqual(expect.arrayContaining(['--filename=/a', '--file-filter=All | *']));
  });

  it('names the file types in the language of the program', async () => {
    const run = vi.fn(async () => ({ exitCode: 0, output: '' }));
    const filters = ['PDF File', 'Images', 'All Files', 'All Supported'].map((name) => ({ name, extensions: ['pdf'] }));
    await createDialogs({ fallback, program: zenity, run, getLocale: () => 'ko-KR' }).save({ filters });
    // The equals sign and the bar enclose the whole label, so a name that is only partly
    // translated would fail.
    const named = ['PDF 파일', '이미지', '모든 파일', '지원되는 모든 파일'].map((name) =>
      expect.stringContaining(`=${name} |`),
    );
    expect(run).toHaveBeenCalledWith('zenity', expect.arrayContaining(named), expect.anything());
  });

  it('proposes a valid name for a file with a long Korean title', async () => {
    const { dialogs, run } = answering({ exitCode: 0, output: '/a/b.pdf\n' });
    // The name has 120 × 3 + 4 = 364 bytes, above the limit of 240. The extension leaves 236
    // bytes, which hold 78 whole letters (234 bytes) and two bytes of the next, which is dropped.
    await dialogs.save({ defaultPath: `${'가'.repeat(120)}.pdf` });
    expect(run.mock.calls[0]![1]).toContain(`--filename=${homedir()}/${'가'.repeat(78)}.pdf`);
  });
});

// Both scripts exchange JSON and differ only in its transport: Windows gets the request as base64
// in an environment variable and answers in base64, while macOS gets it as the last argument and
// answers in plain text.
describe.each([
  {
    name: 'Windows',
    program: windowsForms,
    encode: (text: string) => Buffer.from(text).toString('base64'),
    requestOf: (_: readonly string[], { DIALOG_REQUEST = '' }) => Buffer.from(DIALOG_REQUEST, 'base64').toString(),
  },
  {
    name: 'macOS',
    program: macPanels,
    encode: (text: string) => text,
    requestOf: (args: readonly string[]) => args.at(-1)!,
  },
])('the dialog script of $name', ({ program, encode, requestOf }) => {
  it('receives its request as data, and its answer is decoded', async () => {
    // The scripts answer with a list even for a message, so `[1]` means the button with index 1.
    const { dialogs, run } = answering({ exitCode: 0, output: encode('[1]') }, program);
    expect(await dialogs.message(closeQuestion)).toBe(1);
    const [, args, options] = run.mock.calls[0]!;
    expect(JSON.parse(requestOf(args, options?.environment ?? {}))).toMatchObject(closeQuestion);

    const paths = { exitCode: 0, output: encode('["/a/평면.png"]') };
    expect(await answering(paths, program).dialogs.open({})).toEqual(['/a/평면.png']);
    expect(await answering({ exitCode: 0, output: encode('null') }, program).dialogs.message(closeQuestion)).toBe(2);
    expect(await answering({ exitCode: 1, output: '' }, program).dialogs.save({})).toBe('from the page');
  });
});

describe('dialogs on any system', () => {
  it('use the fallback without a dialog program, and can still report a failed start', async () => {
    const { dialogs } = answering(null);
    expect(await dialogs.open({})).toEqual(['from the page']);
    expect(await dialogs.message(closeQuestion)).toBe(77);
    // `error` has no fallback dialog. Its text goes to the error output, which is silenced here.
    const written = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
    await dialogs.error('Tarvexbrd', 'No browser was found.');
    expect(written).toHaveBeenCalledWith('Tarvexbrd\nNo browser was found.\n');
    written.mockRestore();
  });

  it('close the box when aborted, and block the window only while the box is open', async () => {
    const held: string[] = [];
    // No `run` is given, so a real process starts. It would sleep for 60 seconds, so the early
    // answer can only come from the abort, which `read` of zenity's plan turns into `cancelId`.
    const dialogs = createDialogs({
      fallback,
      program: { ...zenity, message: (options) => ({ ...zenity.message(options), command: 'sleep', args: ['60'] }) },
      hold: () => {
        held.push('held');
        return () => held.push('released');
      },
    });
    const abort = new AbortController();
    const pressed = dialogs.message({ ...closeQuestion, window: {} as AppWindow, signal: abort.signal });
    setTimeout(() => abort.abort(), 50);
    expect(await pressed).toBe(2);
    expect(held).toEqual(['held', 'released']);
    // The signal is already aborted, so `message` returns `cancelId` without starting a program.
    expect(await dialogs.message({ ...closeQuestion, signal: abort.signal })).toBe(2);
  });
});

it('closes an open dialog when the process that opened it ends', async () => {
  // The shell writes its process id to descriptor 3 and then becomes `sleep` through `exec`,
  // keeping that id. The opener prints the id and exits while its dialog is still pending, so only
  // the `exit` handler in `show` can abort the child. The empty `error` listener is needed because
  // aborting makes the child emit an error.
  const opener = `
    import { createDialogs } from ${JSON.stringify(new URL('./dialogs.ts', import.meta.url).href)};
    const message = () => ({ command: 'sh', args: ['-c', 'echo $$ >&3; exec sleep 600'], read: () => 0 });
    const run = (command, args, options) => new Promise(() => {
      const child = spawn(command, args, { ...options, stdio: ['ignore', 'ignore', 'ignore', 'pipe'] });
      child.on('error', () => {});
      child.stdio[3].on('data', (processId) => process.stdout.write(processId, () => process.exit()));
    });
    import { spawn } from 'node:child_process';
    void createDialogs({ fallback: {}, program: { message }, run }).message({ message: '', buttons: [] });`;
  const { stdout } = spawnSync(process.execPath, ['--input-type=module', '-e', opener], { encoding: 'utf8' });
  const dialog = Number(stdout);
  expect(dialog).toBeGreaterThan(0);
  // Signal 0 only checks whether the process exists, and `ESRCH` means that it is gone. The check
  // repeats because the process may take a moment to end.
  await vi.waitFor(() => expect(() => process.kill(dialog, 0)).toThrow('ESRCH'));
});

describe('scripted dialogs', () => {
  it('return the scripted answer, whether it was given before or after the dialog opened, and record the texts', async () => {
    const dialogs = createScriptedDialogs();
    dialogs.answer('save', '/a/b.png');
    // Two messages wait at once and take the answers in the order of opening: the label `Close`
    // becomes 1, and the number 0 stays an index.
    const message = dialogs.message(closeQuestion);
    const later = dialogs.message(closeQuestion);
    dialogs.answer('message', 'Close');
    dialogs.answer('message', 0);
    expect([await message, await later, await dialogs.save({ title: 'Save' })]).toEqual([1, 0, '/a/b.png']);
    expect(dialogs.shown.map(({ kind }) => kind)).toEqual(['message', 'message', 'save']);
    expect(dialogs.shown[0]).toMatchObject({ options: { message: closeQuestion.message } });
  });

  it('are dismissed when nobody answers or when they are aborted', async () => {
    const dialogs = createScriptedDialogs({ waitMs: 20 });
    expect(await dialogs.open({})).toEqual([]);
    expect(await dialogs.save({})).toBeNull();
    expect(await dialogs.message({ ...closeQuestion, signal: AbortSignal.abort() })).toBe(2);
    const abort = new AbortController();
    // Has no short `waitMs`, so that the abort closes the dialog and not the end of the waiting
    // time.
    const pressed = createScriptedDialogs().message({ ...closeQuestion, signal: abort.signal });
    abort.abort();
    expect(await pressed).toBe(2);
  });
});
