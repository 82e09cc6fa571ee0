/** Everyday work on the real canvas, with mouse and keyboard. */
import { resolve } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { type BoardLab, type LabPage, startBoardLab } from './support/boardLab.ts';
import { boxWhenStill, button } from './support/pageActions.ts';

let lab: BoardLab;
/**
 * Each test must assign the page it opens to this variable and not to a local one, because the
 * hook below checks and closes it.
 */
let board: LabPage;
beforeAll(async () => {
  lab = await startBoardLab();
});
// A test whose own checks all pass still fails here if the page has collected failures.
afterEach(async () => {
  expect(board.failures).toEqual([]);
  await board.close();
});
afterAll(() => lab.close());

test('moves a node with its frame, drags it out, and restores it with one undo', async () => {
  board = await lab.open();
  const { page, drag, node, middleOf, rectOf } = board;
  const before = await node('note');
  const frame = await rectOf('frame');
  // The drag starts 8 pixels above the rectangle of the frame, so it takes hold of the frame and
  // not of a node inside it.
  await drag({ x: frame.x + 30, y: frame.y - 8 }, { x: 60, y: 40 });
  expect((await node('frame')).position.x).toBeGreaterThan(0);
  // The position of a node in a frame is relative to the frame. The note moves on the screen, but
  // its stored data stays the same.
  expect(await node('note')).toEqual(before);

  const place = await rectOf('note');
  // 620 pixels to the right is outside the frame, so the note loses its parent and its position
  // must be converted to the coordinates of the board.
  await drag(await middleOf('note'), { x: 620, y: 150 });
  expect((await node('note')).parentId).toBeUndefined();
  // A precision of -1 accepts a difference of less than 5 pixels.
  expect((await rectOf('note')).x).toBeCloseTo(place.x + 620, -1);

  // The new position and the lost parent must form a single step in the history. Otherwise, one
  // undo would restore only part of the note.
  await page.keyboard.press('Control+z');
  expect(await node('note')).toEqual(before);
});

test('adds nodes to a frame that is drawn around them, and removes them when they are outside', async () => {
  board = await lab.open('empty');
  const { page, content, drag } = board;
  for (const x of [500, 800]) {
    await page.keyboard.press('r');
    await page.mouse.click(x, 450);
    // Otherwise, the next letter would go into the shape.
    await page.keyboard.press('Escape');
  }
  await page.keyboard.press('f');
  // The frame covers x 350 to 1050 and y 300 to 600, around the shapes that were placed at 500 and
  // 800.
  await drag({ x: 350, y: 300 }, { x: 700, y: 300 });
  const [left, right, frame] = (await content()).nodes;
  expect([left?.parentId, right?.parentId]).toEqual([frame?.id, frame?.id]);
  // Holding the frame by its top border moves it down by 64, to y 364 to 664. The shapes move
  // along, so their relative positions do not change.
  await drag({ x: 400, y: 300 }, { x: 0, y: 64 });
  expect((await content()).nodes[0]?.position).toEqual(left?.position);

  // This is the middle of the right border after the move, as (364 + 664) / 2 = 514. Pulling it
  // left by 400 ends the frame at x 650, so the shape near 800 is outside.
  await drag({ x: 1050, y: 514 }, { x: -400, y: 0 });
  expect((await content()).nodes.map(({ parentId }) => parentId)).toEqual([frame?.id, undefined, undefined]);
  // The undo puts the right shape back into the frame. The cut must then leave nothing, neither
  // the frame nor its two shapes.
  await page.keyboard.press('Control+z');
  await page.keyboard.press('Control+x');
  expect((await content()).nodes).toEqual([]);
});

test('selects more items with Shift where the toolbar of the selection has just appeared', async () => {
  board = await lab.open('empty');
  const { page, content } = board;
  for (const x of [500, 800]) {
    await page.keyboard.press('r');
    await page.mouse.click(x, 450);
    await page.keyboard.press('Escape');
  }
  // Selecting both shapes brings up the toolbar, whose last button deletes them.
  await page.keyboard.press('Control+a');
  const remove = page.getByRole('toolbar').getByRole('button').last();
  // The position is read only when the button has stopped moving, because the click below uses
  // plain coordinates.
  const { x, y } = await boxWhenStill(remove);
  await page.keyboard.down('Shift');
  // With Shift held, a click on this spot must not press the button. Both shapes have to survive
  // it, while the normal click at the end deletes them.
  await page.mouse.click(x + 8, y + 8);
  await page.keyboard.up('Shift');
  expect((await content()).nodes).toHaveLength(2);
  await remove.click();
  expect((await content()).nodes).toEqual([]);
});

test('pans with Space and with the middle button without changing the node under the pointer', async () => {
  board = await lab.open();
  const { page, content, middleOf, drag, selected } = board;
  const before = await content();
  const place = () => page.evaluate(() => globalThis.boardLab.viewport.get());
  const start = await place();
  await page.keyboard.down('Space');
  await drag(await middleOf('living'), { x: 120, y: -40 });
  await page.keyboard.up('Space');
  // The picture has moved with the view, so its middle is measured again before the second pan.
  const picture = await middleOf('living');
  await page.mouse.move(picture.x, picture.y);
  await page.mouse.down({ button: 'middle' });
  await page.mouse.move(picture.x + 30, picture.y + 90, { steps: 3 });
  await page.mouse.up({ button: 'middle' });
  const end = await place();
  // The two pans add up: 120 + 30 = 150 across and -40 + 90 = 50 down. Rounding removes fractions
  // of a pixel.
  expect([end.x - start.x, end.y - start.y].map(Math.round)).toEqual([150, 50]);
  expect([await content(), await selected()]).toEqual([before, []]);
  // Space switches to panning only while it is held, so the earlier tool must be active again.
  expect(await page.evaluate(() => globalThis.boardLab.state.getState().tool)).toBe('select');
});

test('keeps the proportions of an image at its corner, and moves a copy with Alt', async () => {
  board = await lab.open();
  const { page, click, content, drag, node, rectOf, selected } = board;
  await click('study');
  const { x, y, width, height } = await rectOf('study');
  // The distances are unequal on purpose. If width and height followed the pointer separately, the
  // image would become too wide for its height.
  await drag({ x: x + width, y: y + height }, { x: 80, y: 10 });
  const { style } = await node('study');
  expect(Number(style?.width)).toBeGreaterThan(300);
  // The ratio is about 1.32 and may differ by less than 0.05.
  expect(Number(style?.width) / Number(style?.height)).toBeCloseTo(250 / 190, 1);

  const [before, stored] = [await content(), await node('ellipse')];
  await page.keyboard.down('Alt');
  await drag(await board.middleOf('ellipse'), { x: 0, y: 150 });
  await page.keyboard.up('Alt');
  // The original must stay where it was, so the node that followed the pointer is the copy. The
  // copy is also the one that ends up selected.
  expect(await node('ellipse')).toEqual(stored);
  expect((await content()).nodes).toHaveLength(before.nodes.length + 1);
  expect(await selected()).not.toContain('ellipse');
});

test('scales the box of a text with its font size', async () => {
  board = await lab.open('empty');
  const { page, click, drag, node, rectOf } = board;
  // The text is added directly to the board, so that its box and font size are known exactly
  // before the drag.
  await page.evaluate(() => {
    const data = { textHtml: 'Oak floor in the living room and hall', textStyle: { fontSize: 16 } };
    const text = { id: 'text', type: 'textNode', position: { x: 0, y: 0 }, style: { width: 240, height: 53 }, data };
    globalThis.boardLab.board.edit([{ type: 'nodes.add', nodes: [text] }]);
  });
  await click('text');
  const { x, y, width, height } = await rectOf('text');
  // The corner moves inwards by half the width and half the height, which asks for half the size.
  await drag({ x: x + width, y: y + height }, { x: -width / 2, y: -height / 2 });
  const { style } = await node('text');
  // The ratio is about 4.5 and may differ by less than 0.5, which leaves room for the way the
  // smaller text is measured.
  expect(Number(style?.width) / Number(style?.height)).toBeCloseTo(240 / 53, 0);
});

test('draws an arrow in the direction of the drag, and lets clicks beside it reach other nodes', async () => {
  board = await lab.open('empty');
  const { page, content, drag, selected } = board;
  await page.keyboard.press('r');
  await page.mouse.click(600, 600);
  // The id of the new shape is kept, because the click at the end must select this shape again.
  const [note] = await selected();
  await page.keyboard.press('Escape');
  await page.keyboard.press('r');
  await page.getByRole('button', { name: '화살표' }).click();
  // The drag goes from 800, 300 to 500, 700, so it points left and down. This gives the direction
  // -1, 1 and a box of 300 by 400.
  await drag({ x: 800, y: 300 }, { x: -300, y: 400 });
  const arrow = (await content()).nodes[1];
  expect(arrow?.data.lineDirection).toEqual({ x: -1, y: 1 });
  const line = await page.locator(`[data-id="${arrow?.id}"] path`).getAttribute('d');
  // The path is relative to the box, so the line must start at its top right corner and end at its
  // bottom left. More path data follows.
  expect(line).toMatch(/^M300 0L0 400M/);
  // The point is inside the box of the arrow but not on its line, which is at x 605 for y 560. The
  // click must pass through to the shape.
  await page.mouse.click(540, 560);
  expect(await selected()).toEqual([note]);
});

test('converts typed markers to lists, and undoes a whole text in one step', async () => {
  board = await lab.open('empty');
  const { page, content } = board;
  await page.keyboard.press('t');
  await page.mouse.click(700, 400);
  await page.keyboard.type('- Oak');
  // Enter starts a new list item, while Shift and Enter below only break the line inside the item.
  await page.keyboard.press('Enter');
  await page.keyboard.type('Linen');
  await page.keyboard.press('Shift+Enter');
  await page.keyboard.type('grey');
  await page.keyboard.press('Escape');
  const [text] = (await content()).nodes;
  expect(text?.data.textHtml).toBe('<ul><li>Oak</li><li>Linen<br>grey</li></ul>');
  expect(Number(text?.style?.height)).toBeGreaterThan(40);
  // One undo removes all the typing together with the node, and one redo brings back an equal node
  // with the same id and size.
  await page.keyboard.press('Control+z');
  expect((await content()).nodes).toEqual([]);
  await page.keyboard.press('Control+Shift+z');
  expect((await content()).nodes).toEqual([text]);

  await page.keyboard.press('t');
  await page.mouse.click(400, 400);
  await page.keyboard.press('Escape');
  // A text that is left without typing anything disappears again, so only the first text remains.
  await expect.poll(async () => (await content()).nodes).toEqual([text]);

  await page.keyboard.press('t');
  await page.mouse.click(400, 400);
  await page.keyboard.type('Oak');
  // The button must not take the focus away from the text. The words typed next have to continue
  // in the same list item.
  await button(page, '글머리 기호 목록').click();
  await page.keyboard.type(' floor');
  await expect.poll(async () => (await content()).nodes[1]?.data.textHtml).toBe('<ul><li>Oak floor</li></ul>');
});

test('scrolls the caret into view when text grows past the window', async () => {
  board = await lab.open('empty');
  const { page } = board;
  await page.keyboard.press('t');
  // The text starts 20 pixels above y 900, which is the limit below, so the added lines can only
  // stay above it if the view scrolls.
  await page.mouse.click(700, 880);
  for (const line of ['Oak', 'Linen', 'Terrazzo']) {
    await page.keyboard.press('Shift+Enter');
    await page.keyboard.type(line);
  }
  // A selection without length is the caret, so the bottom of its range is the bottom of the line
  // being typed.
  const bottom = () => page.evaluate(() => getSelection()?.getRangeAt(0).getBoundingClientRect().bottom);
  await expect.poll(bottom).toBeLessThan(900);
});

test('scrolls to the cell when a table grows past the window', async () => {
  board = await lab.open('empty');
  const { page } = board;
  await page.keyboard.press('b');
  await page.mouse.click(700, 780);
  // Enter moves on to the cell below, and the table grows when there are no more rows.
  for (const item of ['Oak', 'Linen', 'Terrazzo', 'Brass']) {
    await page.keyboard.type(item);
    await page.keyboard.press('Enter');
  }
  await page.keyboard.type('Glass');
  const bottom = async () => {
    const cell = await page.locator('[data-cell] textarea').boundingBox();
    // While no cell is being edited, the result is 900, which fails the check below and lets it
    // try again.
    return (cell?.y ?? 900) + (cell?.height ?? 0);
  };
  await expect.poll(bottom).toBeLessThan(900);
});

test('selects words inside selected text instead of dragging the text onto the board', async () => {
  board = await lab.open();
  const { page, content, drag, node, rectOf } = board;
  const { length } = (await content()).nodes;
  const { x, y, height } = await rectOf('title');
  await page.mouse.dblclick(x + 60, y + height / 2);
  // The first letter replaces only the clicked word.
  await page.waitForFunction(() => String(getSelection()) === '한남동');
  // The drag begins near the left edge of the text and runs far past its end. It must select all
  // the words, so that the typed word replaces everything.
  await drag({ x: x + 4, y: y + height / 2 }, { x: 600, y: 0 });
  await page.keyboard.type('Oak');
  await page.keyboard.press('Escape');
  expect((await node('title')).data.textHtml).toBe('Oak');
  // If the browser had dragged the text instead, its drop could have added another node.
  expect((await content()).nodes).toHaveLength(length);
});

test('runs no scripts from pasted or shared text', async () => {
  board = await lab.open('empty');
  const { page, content } = board;
  const loaded: string[] = [];
  // Loading an image from the colour value would show up as a request, even if nothing changed on
  // the screen.
  page.on('request', (request) => loaded.push(new URL(request.url()).pathname));
  await page.mouse.move(700, 400);
  // Foreign text arrives in two ways: as a paste, and as a node that is added with its data
  // unchanged, as from a shared board.
  await page.evaluate(async () => {
    const html = '<b>Oak</b><img src="x" onerror="globalThis.ran = true"><script>globalThis.ran = true</script>';
    const paste = new ClipboardEvent('paste', { clipboardData: new DataTransfer(), bubbles: true });
    paste.clipboardData?.setData('text/html', html);
    document.body.dispatchEvent(paste);
    const textHtml = `<p onclick="globalThis.ran = true">Linen</p>${html}`;
    const data = { textHtml, bgColor: 'url(/colour.png)', locked: false };
    const nodes = [{ id: 'foreign', type: 'textNode', position: { x: 0, y: 0 }, data }];
    globalThis.boardLab.board.edit([{ type: 'nodes.add', nodes }]);
    globalThis.boardLab.select({ nodes: ['foreign'] });
  });
  // Both the text and its toolbar must be visible first. Otherwise, the checks below could pass
  // before anything harmful had a chance to run.
  await page.getByText('Linen').waitFor();
  await page.getByRole('toolbar').waitFor();
  // From the pasted text only the bold word is kept, without the image and the script.
  expect((await content()).nodes.map(({ data }) => data.textHtml)).toContain('<b>Oak</b>');
  // The flag is read by name because its type is not declared. It stays undefined unless one of
  // the handlers or scripts has run.
  expect(
    await page.evaluate(() => [Reflect.get(globalThis, 'ran'), document.querySelectorAll('[onclick]').length]),
  ).toEqual([undefined, 0]);
  expect(loaded).not.toContain('/colour.png');
});

test('copies nodes with their edges and gives the copies new ids', async () => {
  board = await lab.open();
  const { page, content, drag, rectOf, selected } = board;
  const [first, second] = [await rectOf('ellipse'), await rectOf('diamond')];
  // The selection rectangle reaches from 20 pixels left of the ellipse to 20 pixels right of the
  // diamond.
  await drag({ x: first.x - 20, y: second.y - 20 }, { x: second.x + second.width - first.x + 40, y: 80 });
  expect((await selected()).toSorted()).toEqual(['diamond', 'ellipse']);
  const before = await content();
  await page.keyboard.press('Control+c');
  await page.mouse.move(700, 780);
  await page.keyboard.press('Control+v');
  await expect.poll(async () => (await content()).nodes.length).toBe(before.nodes.length + 2);
  const { nodes, edges } = await content();
  // Pasted nodes are added at the end, so the last two are the copies.
  const copies = nodes.slice(-2).map(({ id }) => id);
  expect(edges).toHaveLength(2);
  // Both ends of the copied edge must be copies. An edge that still led to an original would fail
  // here.
  expect(copies).toEqual(expect.arrayContaining([edges[1]?.source, edges[1]?.target]));
});

test('selects the clicked node instead of the edge behind it', async () => {
  board = await lab.open();
  const { page, click, selected } = board;
  await page.evaluate(() => {
    const edge = { id: 'behind', source: 'colour_0', target: 'colour_2', type: 'dashed' };
    globalThis.boardLab.board.edit([{ type: 'edges.add', edges: [edge] }]);
  });
  // Being attached is enough, because Playwright treats a path without height, such as a level
  // line, as hidden.
  await page.locator('#behind').waitFor({ state: 'attached' });
  await click('colour_1');
  expect(await selected()).toEqual(['colour_1']);
});

test('copies an image as a PNG for other programs and as a node for boards', async () => {
  board = await lab.open();
  const { page, content, click, node } = board;
  await click('living');
  await page.keyboard.press('Control+c');
  const formats = () =>
    page.evaluate(async () => (await navigator.clipboard.read()).flatMap(({ types }) => types).sort());
  // Otherwise, programs that prefer text or HTML would paste the file name.
  await expect.poll(formats).toEqual(['image/png', 'web text/html']);
  await page.mouse.move(700, 780);
  await page.keyboard.press('Control+v');
  // Equal data shows that the board pasted the node itself and did not import the PNG as a new
  // image.
  await expect.poll(async () => (await content()).nodes.at(-1)?.data).toEqual((await node('living')).data);
  expect((await content()).nodes.at(-1)?.id).not.toBe('living');
});

test('accepts photos if the board appears below them right before the drop', async () => {
  board = await lab.open('empty');
  const { page, content } = board;
  await page.evaluate(() => {
    const lastPage = Object.assign(document.createElement('div'), { id: 'last-page' });
    lastPage.style.cssText = 'position: fixed; inset: 0; z-index: 1000';
    // Cancelling these two events tells the browser that a drop is allowed here, so the drag is
    // already accepted when the page disappears.
    for (const type of ['dragenter', 'dragover']) lastPage.addEventListener(type, (event) => event.preventDefault());
    document.body.append(lastPage);
  });
  // The browser protocol can drag a real file from the disk, which mouse actions cannot do.
  const session = await page.context().newCDPSession(page);
  const data = { items: [], files: [resolve(import.meta.dirname, '../docs/board.webp')], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    // The board gets the drop although the test sent all the earlier drag events to the page above
    // it.
    if (type === 'drop') await page.evaluate(() => document.getElementById('last-page')?.remove());
    await session.send('Input.dispatchDragEvent', { type, x: 700, y: 450, data });
  }
  await expect.poll(async () => (await content()).nodes.length).toBe(1);
});

test('cuts from the menu, and pastes under the pointer even if the board has moved', async () => {
  board = await lab.open();
  const { page, content, middleOf, selected } = board;
  const { x, y } = await middleOf('ellipse');
  await page.mouse.click(x, y, { button: 'right' });
  await page.getByRole('menuitem', { name: '잘라내기' }).click();
  expect((await content()).nodes.map(({ id }) => id)).not.toContain('ellipse');
  await page.mouse.click(700, 780);
  // The view moves while the mouse stays still, so no pointer event reports a new place on the
  // board. The paste must convert the window position with the new view.
  await page.evaluate(() => globalThis.boardLab.viewport.set({ x: 5000, y: 5000, zoom: 1 }));
  await page.waitForFunction(() => globalThis.boardLab.viewport.get().x === 5000);
  await page.keyboard.press('Control+v');
  // The pasted node becomes the only selected one, which shows that the paste is complete.
  await page.waitForFunction(() => globalThis.boardLab.state.getState().selection.nodes.size === 1);
  expect(await middleOf((await selected())[0] ?? '')).toEqual({ x: 700, y: 780 });

  // Two quick dots with the pen must not create a text, as a double click does.
  await page.keyboard.press('p');
  await page.mouse.dblclick(400, 300);
  expect((await content()).nodes.at(-1)?.type).toBe('shapeNode');
});

test('pastes spreadsheet cells into the selected cell and continues with the arrow keys', async () => {
  board = await lab.open();
  const { page, node, rectOf } = board;
  await board.click('table');
  const { x, y, width, height } = await rectOf('table');
  // In a table of three columns and four rows this is the middle column of the third row, since
  // 0.6 * 4 = 2.4.
  await page.mouse.click(x + width / 2, y + height * 0.6);
  await page.evaluate(() => {
    const paste = new ClipboardEvent('paste', { clipboardData: new DataTransfer(), bubbles: true, cancelable: true });
    // The line break at the end closes the second row and must not add a third.
    paste.clipboardData?.setData('text/plain', 'Terrazzo\t8 m²\nCork\t9 m²\n');
    document.body.dispatchEvent(paste);
  });
  // The arrow moves from Terrazzo to Cork, which the next word replaces.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.type('Marble');
  await page.keyboard.press('Enter');
  const { table } = (await node('table')).data as { table: { rows: number; cells: ({ text: string } | null)[] } };
  // The first two rows of three cells are skipped. The first column keeps its text, because the
  // paste began in the second.
  expect(table.cells.map((cell) => cell?.text).slice(6)).toEqual([
    ...['주방', 'Terrazzo', '8 m²'],
    ...['욕실', 'Marble', '9 m²'],
  ]);
});

test('pastes spreadsheet cells as a table instead of their image, and copies them back as cells', async () => {
  board = await lab.open('empty');
  const { page, content } = board;
  await page.mouse.move(700, 400);
  await page.evaluate(() => {
    const paste = new ClipboardEvent('paste', { clipboardData: new DataTransfer(), bubbles: true, cancelable: true });
    const long = '오크 원목 마루 헤링본 시공과 무광 우레탄 도장, 친환경 접착제 포함';
    // The first cell covers two rows, so the second row has only one cell of its own.
    const rows = `<tr><td rowspan="2">거실</td><td>${long}</td></tr><tr><td>리넨<br>커튼</td></tr>`;
    paste.clipboardData?.setData('text/html', `<table>${rows}</table>`);
    // Spreadsheets also offer a picture of the cells. The board must prefer the table and add no
    // image beside it.
    paste.clipboardData?.items.add(new File(['x'], 'cells.png', { type: 'image/png' }));
    document.body.dispatchEvent(paste);
  });
  // The long text needs several lines, so the check waits until the row has grown. The click below
  // depends on the final size.
  await expect.poll(async () => Number((await content()).nodes[0]?.style?.height)).toBeGreaterThan(90);
  const [table, ...others] = (await content()).nodes;
  expect([table?.type, others]).toEqual(['tableNode', []]);
  const { x, y, width, height } = await board.rectOf(table?.id ?? '');
  await page.mouse.click(x + width - 20, y + height - 12);
  // Extending the selection to the left reaches the merged cell, and with it both rows.
  await page.keyboard.press('Shift+ArrowLeft');
  await page.keyboard.press('Control+x');
  const text = await page.evaluate(() => navigator.clipboard.readText());
  // The place covered by the merged cell is empty before the tab. The last cell is in quotes
  // because it contains a line break.
  expect(text).toMatch(/^거실\t오크 .*\n\t"리넨\n커튼"$/);
  expect(JSON.stringify((await content()).nodes)).not.toContain('리넨');
});

test('sets the caret by mouse, moves a column border, and adds a column at the end', async () => {
  board = await lab.open();
  const { page, node, rectOf, drag } = board;
  await board.click('lead');
  await page.keyboard.press('Enter');
  const words = await rectOf('lead');
  // A click 4 pixels from the left edge puts the caret before the first letter, where the typed
  // text must appear.
  await page.mouse.click(words.x + 4, words.y + words.height / 2);
  await page.keyboard.type('A ');
  expect((await node('lead')).data.textHtml).toMatch(/^A 남향/);
  await page.keyboard.press('Escape');
  await board.click('table');
  const { x, y, width, height } = await rectOf('table');
  // The border after the first of three equal columns is at a third of the width. Moving it left
  // makes that column narrower than its initial share of 1.
  await drag({ x: x + width / 3, y: y + 8 }, { x: -20, y: 0 });
  await page.getByRole('button', { name: '열 추가' }).click();
  const { columns, columnWidths } = (await node('table')).data.table as { columns: number; columnWidths: number[] };
  expect([columns, columnWidths.at(-1)]).toEqual([4, 1]);
  expect(columnWidths[0]).toBeLessThan(0.9);
  // The new column extends the table to the right only, so its left edge, top and height stay the
  // same.
  expect((await rectOf('table')).x).toBe(x);
  expect(await rectOf('table')).toMatchObject({ y, height });
});

test('accepts typing in a new note and a new frame immediately, even when zoomed far out', async () => {
  board = await lab.open('large');
  const { page, content } = board;
  await page.keyboard.press('Shift+1');
  await page.waitForFunction(() => !globalThis.boardLab.state.getState().isMoving);
  await page.keyboard.press('s');
  await page.mouse.click(700, 400);
  // There is no wait after the click, so even the first letter must reach the new note.
  await page.keyboard.type('Slate');
  expect((await content()).nodes.at(-1)?.data.textHtml).toBe('Slate');
  await page.keyboard.press('Escape');
  await page.evaluate(() => globalThis.boardLab.viewport.zoomTo(0.04));
  await page.waitForFunction(() => !globalThis.boardLab.state.getState().isMoving);
  const contrast = async () => {
    // This area is 10 pixels inside the frame that is drawn below, so its border does not affect
    // the measurement.
    const clip = { x: 510, y: 310, width: 180, height: 80 };
    // The standard deviation of a colour channel is near 0 for an even area and higher where
    // content is visible.
    const { channels } = await sharp(await page.screenshot({ clip })).stats();
    return channels[0]?.stdev ?? 0;
  };
  const contrastBefore = await contrast();
  await page.keyboard.press('f');
  await board.drag({ x: 500, y: 300 }, { x: 200, y: 100 });
  await page.keyboard.type('Bathrooms');
  expect((await content()).nodes.at(-1)?.data.label).toBe('Bathrooms');
  // An opaque frame would bring the contrast close to 0. Half of the earlier value allows for a
  // light tint.
  expect(await contrast(), 'the frame does not cover its content').toBeGreaterThan(contrastBefore / 2);
  await page.keyboard.press('Escape');
  // At this zoom, nodes are real elements only while they are edited, so none may remain after
  // Escape.
  await page.waitForFunction(() => globalThis.boardLab.state.getState().mounted.size === 0);
});

test('accepts typing in a new shape, which can still be moved and deleted with the keyboard', async () => {
  board = await lab.open('empty');
  const { page, content } = board;
  await page.keyboard.press('r');
  await page.mouse.click(500, 450);
  const [drawn] = (await content()).nodes;
  // Before any letter is typed, an arrow key still moves the shape, here by 1.
  await page.keyboard.press('ArrowRight');
  await page.keyboard.type('travertine');
  await page.keyboard.press('Escape');
  const [shape] = (await content()).nodes;
  expect(shape?.data.textHtml).toBe('travertine');
  expect(shape?.position.x).toBe(Number(drawn?.position.x) + 1);
  await page.keyboard.press('Escape');
  await page.keyboard.press('r');
  await page.mouse.click(900, 450);
  // No text has been typed in this shape, so Delete removes the shape itself.
  await page.keyboard.press('Delete');
  expect((await content()).nodes).toEqual([shape]);
});

test('accepts typing in a new table, including letters that are shortcuts and composed Hangul', async () => {
  board = await lab.open('empty');
  const { page, content } = board;
  await page.keyboard.press('b');
  await page.mouse.click(700, 450);
  await page.keyboard.type('terrazzo');
  // As in spreadsheets, an arrow key leaves a cell whose text was typed over.
  await page.keyboard.press('ArrowRight');
  const session = await page.context().newCDPSession(page);
  // These are the steps of a Korean input method. The last consonant first joins the syllable and
  // then moves to the next one when the final text is inserted.
  for (const text of ['ㅂ', '바', '박'])
    await session.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 });
  await session.send('Input.insertText', { text: '바닥' });
  await page.keyboard.press('Escape');
  await page.keyboard.press('ArrowLeft');
  // Only the text of the first cell is deleted. The table and the Hangul beside it stay.
  await page.keyboard.press('Delete');
  const [table, ...others] = (await content()).nodes;
  const stored = table?.data.table as { cells: ({ text: string } | null)[] } | undefined;
  expect(stored?.cells.slice(0, 2).map((cell) => cell?.text)).toEqual([undefined, '바닥']);
  expect(others).toEqual([]);
  await page.keyboard.press('Control+z');
  expect(JSON.stringify((await content()).nodes)).toContain('terrazzo');
  // F2 edits the existing text instead of typing over it, so the new word is added in front.
  await page.keyboard.press('F2');
  await page.keyboard.press('Home');
  await page.keyboard.type('Grey ');
  expect(JSON.stringify((await content()).nodes)).toContain('Grey terrazzo');
});

test('renders a board with thousands of nodes with only a few hundred elements', async () => {
  board = await lab.open('large');
  const { page, content, drag, selected } = board;
  const whole = () => page.locator('.react-flow__node').count();
  // From far away the nodes are painted as a picture, and none of them is an element of its own.
  expect(await whole()).toBe(0);
  await page.evaluate(() => globalThis.boardLab.viewport.set({ x: -4000, y: -2800, zoom: 0.2 }));
  // The drag covers 850 by 650 units at zoom 0.2. From x 21815 and y 15275 it touches the columns
  // at 21840 and 22260 and the rows at 15300 and 15640, which makes four nodes.
  const corner = await page.evaluate(() =>
    globalThis.boardLab.viewport.toWindow({ x: 52 * 420 - 25, y: 45 * 340 - 25 }),
  );
  await drag(corner, { x: 170, y: 130 });
  const ids = await selected();
  expect(ids).toHaveLength(4);
  const before = await content();
  await drag(await board.middleOf(ids[0] ?? ''), { x: 40, y: 60 });
  const after = await content();
  // Nodes are compared by index, so moving them must not change their order.
  const moved = after.nodes.filter((node, index) => node.position.x !== before.nodes[index]?.position.x);
  expect(moved.map(({ id }) => id).toSorted()).toEqual(ids.toSorted());

  await page.evaluate(() => globalThis.boardLab.viewport.set({ x: -4000, y: -2800, zoom: 1 }));
  await expect.poll(whole, { timeout: 240_000 }).toBeLessThan(60);
  expect(await whole()).toBeGreaterThan(4);

  // Typing must not repaint the far view with every letter.
  await page.keyboard.press('t');
  await page.mouse.click(700, 450);
  // The handle keeps the counting object in the page, so the numbers can be read after the typing.
  const counts = await page.evaluateHandle(() => {
    const counted = { drawings: 0, arrivals: 0 };
    const { prototype } = ImageBitmapRenderingContext;
    const show = prototype.transferFromImageBitmap;
    // Each picture of the far view is counted and then shown as usual by the original method.
    prototype.transferFromImageBitmap = function (bitmap) {
      counted.drawings += 1;
      show.call(this, bitmap);
    };
    // Newly loaded images are a valid reason to repaint.
    globalThis.boardLab.pictures.subscribe(() => {
      counted.arrivals += 1;
    });
    return counted;
  });
  const words = 'Terrazzo, oak and linen';
  await page.keyboard.type(words);
  expect(JSON.stringify((await content()).nodes)).toContain(words);
  const { drawings, arrivals } = await counts.jsonValue();
  // For 23 letters at most 11 repaints may remain after subtracting those for new images.
  expect(drawings - arrivals).toBeLessThan(words.length / 2);
});

test('allows panning but no changes on a read-only board', async () => {
  board = await lab.open();
  const { page, content, drag, middleOf } = board;
  await page.evaluate(() => globalThis.boardLab.board.setAccess('read-only'));
  const before = await content();
  // On this board a drag on a node pans the view, so the content must stay the same.
  await drag(await middleOf('ellipse'), { x: 90, y: 90 });
  await page.keyboard.press('Delete');
  await page.keyboard.press('p');
  await drag({ x: 500, y: 820 }, { x: 90, y: 0 });
  expect(await content()).toEqual(before);
  expect(await page.getByRole('button', { name: '그리기' }).count()).toBe(0);
  const height = () => page.evaluate(() => globalThis.boardLab.viewport.get().y);
  // The drags above have moved the view, so the start is read only now.
  const start = await height();
  await page.mouse.wheel(0, 200);
  await expect.poll(height).toBe(start - 200);
});

test('places the selection toolbar beside the zoom control in a small window', async () => {
  board = await lab.open();
  const { page, click } = board;
  await page.setViewportSize({ width: 1000, height: 600 });
  await click('living');
  await page.keyboard.press('Shift+2');
  // Zooming in makes the node larger, which leaves little space for the toolbar in this window.
  for (let step = 0; step < 3; step++) await page.keyboard.press('Control+=');
  const covered = () =>
    page.locator('[role="toolbar"] button').evaluateAll(
      (buttons) =>
        buttons.filter((one) => {
          // A button counts as covered if another element is on top at its middle. This is also
          // the case outside the window, where no element is found.
          const { x, y, width, height } = one.getBoundingClientRect();
          return !one.contains(document.elementFromPoint(x + width / 2, y + height / 2));
        }).length,
    );
  await expect.poll(covered).toBe(0);
});
