/*
 * Drives the schedule of a new project for a walk, with two tasks in its list. The texts and items
 * use the last task, and the locators look for it again at each use, so they still fit after the
 * list was emptied and filled. The reading returns the field for new tasks as an item of its own,
 * followed by the rows.
 */
import { createProject, openAddress, type TypingDesk } from '../typing/desk.ts';
import type { WalkedEditor } from './walk.ts';

/** The keys must not reach the first one. */
const TASKS = ['Roof', 'Tiles'];

export function walkedSchedule({ page }: TypingDesk): WalkedEditor {
  const newTask = page.getByPlaceholder('새 작업 이름을 입력하고 Enter');
  const tasks = page.locator('li[data-row]');
  const name = tasks.last().locator('button[data-entry]');
  const assignee = tasks.last().getByLabel('담당');
  async function addTasks(): Promise<void> {
    // This also gives the field the focus, which the typing below needs. The focus has to stay
    // there after Enter, as the second name is typed without another click.
    await newTask.fill('');
    for (const task of TASKS) {
      await page.keyboard.type(task);
      await page.keyboard.press('Enter');
      // Waiting for each row keeps the order, so that "Tiles" is the last one.
      await tasks.filter({ hasText: task }).waitFor();
    }
  }
  return {
    async open() {
      const id = await createProject(page);
      await openAddress(page, `#/planning?id=${id}`);
      await addTasks();
    },
    async empty() {
      // The count is taken once, and each round deletes the row that is the last one by then. With
      // three rows, there are three rounds from the bottom up.
      for (let count = await tasks.count(); count > 0; count -= 1) {
        await name.click();
        await page.keyboard.press('Delete');
      }
      await addTasks();
    },
    texts: {
      'a new task': () => newTask.click(),
      'an assignee': () => assignee.click(),
      'a task name': () => name.dblclick(),
    },
    items: { task: () => name.click(), bar: () => page.locator('[data-task]').last().click() },
    itemKeys: ['delete', 'undo'],
    exceptions: [
      [/^(input|button) "(담당|시작일|기간\(일\)|새 작업 이름|Roof"|Tiles")/, 'is a place of its own'],
      [/"캘린더"/, 'leads to another page'],
      [/"공종 추가"/, 'is for the next task'],
      [/의 새 이름"/, 'finishes the name'],
      [/^input "(이름|종료일|담당자|진행률)"/, 'adds another task, which is then selected'],
    ],
    async read() {
      const listed = await tasks.evaluateAll((rows) =>
        rows.map((row) => {
          // Fields for dates are skipped. The first of the others is part of the text, so that
          // writing in it counts as a change of the text, and the rest belongs to the look.
          const [first, ...others] = [...row.querySelectorAll<HTMLInputElement>('input:not([type="date"])')].map(
            ({ value }) => value,
          );
          // A row without this button has no title, and its text is then a space and the value of
          // the first field.
          const title = row.querySelector('button[data-entry]')?.textContent;
          return { id: row.getAttribute('data-row') ?? '', text: `${title ?? ''} ${first}`, look: others };
        }),
      );
      // Letters that end up in the field for new tasks change this item and no row.
      return [{ id: 'new', text: await newTask.inputValue() }, ...listed];
    },
  };
}
