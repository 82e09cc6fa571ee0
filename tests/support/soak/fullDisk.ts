/**
 * Is loaded into the program before its own code. While the file that `TARVEXBRD_TEST_FULL_DISK` names exists, all writes
 * of the main process fail as on a full disk.
 */
import fs, { type PathLike } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

type AnyFunction = (...input: unknown[]) => unknown;

const marker = process.env.TARVEXBRD_TEST_FULL_DISK as PathLike;
const SYNCHRONOUS = ['writeSync', 'writevSync', 'writeFileSync', 'appendFileSync', 'copyFileSync', 'mkdirSync'];
const WITH_CALLBACK = ['write', 'writev'];
const WITH_PROMISE = ['writeFile', 'appendFile', 'copyFile', 'mkdir'];

const noSpace = () =>
  Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC', errno: -28 });

/**
 * The marker is looked up at each call and not once at the start, so the disk can fill and empty
 * while the program runs. `this` is passed on because the methods of file handles need it.
 */
function replace(owner: object, names: readonly string[], refuse: (input: unknown[]) => unknown): void {
  const functions = owner as Record<string, AnyFunction>;
  for (const name of names) {
    const original = functions[name] as AnyFunction;
    functions[name] = function (this: unknown, ...input) {
      return fs.existsSync(marker) ? refuse(input) : original.apply(this, input);
    };
  }
}

const reject = async () => {
  throw noSpace();
};
replace(fs, SYNCHRONOUS, () => {
  throw noSpace();
});
// The callback is the last argument. It is called on the next tick, because callers expect it
// after `write` has returned.
replace(fs, WITH_CALLBACK, (input) => process.nextTick(input.at(-1) as AnyFunction, noSpace()));
replace(fs.promises, WITH_PROMISE, reject);
/**
 * Node doesn't export the class of file handles. Opening any existing file gives access to its
 * prototype, which all handles share.
 */
const handle = await fs.promises.open(import.meta.filename);
replace(Object.getPrototypeOf(handle), ['write', 'writev', 'writeFile', 'appendFile'], reject);
await handle.close();
// Without this, named imports such as `import { writeFileSync } from 'node:fs'` would still get
// the original functions.
syncBuiltinESMExports();
