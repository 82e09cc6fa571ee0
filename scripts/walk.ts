/**
 * Uses each control of an editor while a text is open or an item is selected, and types on without a click.
 * `nice npx node scripts/walk.ts <editor> [filter]` prints each control with its result. With a filter, it only tries
 * those that contain it, for example "writing in note > button". With "short" after the filter, which can be empty, it tries
 * one control of each kind.
 */
import { startLocalCloud, startProgram } from '../tests/support/program.ts';
import { seededRandom } from '../tests/support/seededRandom.ts';
import { openDesk } from '../tests/support/typing/desk.ts';
import { WALKED_EDITORS } from '../tests/support/walk/editors.ts';
import { walk } from '../tests/support/walk/walk.ts';

const SCREENSHOTS = 'out/walk';

const [name = '', filter = '', mode] = process.argv.slice(2);
const editorOf = WALKED_EDITORS[name];
if (!editorOf) {
  console.error(`Name one of these editors: ${Object.keys(WALKED_EDITORS).join(', ')}`);
  process.exit(2);
}
const cloud = await startLocalCloud();
const program = await startProgram({ cloud });
const page = await program.page('main');
await page.setViewportSize({ width: 1400, height: 900 });
page.setDefaultTimeout(20_000);
await page.emulateMedia({ reducedMotion: 'reduce' });
const desk = await openDesk(cloud, program);
let count = 0;
const editor = await editorOf(desk);
const faults = await walk(page, editor, {
  filter,
  isShort: mode === 'short',
  random: seededRandom('pauses'),
  async report(line, isFault) {
    console.log(line);
    if (!isFault) return;
    count += 1;
    await (editor.page ?? page).screenshot({ path: `${SCREENSHOTS}/${name}-${count}.png` });
  },
});
console.log([`${faults.length} faults, with screenshots in ${SCREENSHOTS}`, ...faults].join('\n'));
await program.kill();
await cloud.stop();
process.exit(faults.length > 0 ? 1 : 0);
