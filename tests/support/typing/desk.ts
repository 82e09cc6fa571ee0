import type { Page } from 'playwright-core';
import { button } from '../pageActions.ts';
import { type LocalCloud, type Program, signUp } from '../program.ts';

/** A signed-in program with an empty project, in which the editors open their documents. */
export interface TypingDesk {
  cloud: LocalCloud;
  program: Program;
  page: Page;
  projectId: string;
}

export async function openDesk(cloud: LocalCloud, program: Program): Promise<TypingDesk> {
  const page = await program.page('main');
  await signUp(program, { email: 'typist@example.com', password: 'correct horse 1' });
  await button(page, '건너뛰기').click();
  return { cloud, program, page, projectId: await createProject(page) };
}

/** Creates a project on the home page, opens its first board, and returns its id. */
export async function createProject(page: Page): Promise<string> {
  await button(page, '새 프로젝트').first().click();
  await page.waitForURL((url) => url.hash.startsWith('#/board'));
  await page.locator('[data-board-canvas]').waitFor();
  const { hash } = new URL(page.url());
  return new URLSearchParams(hash.split('?')[1]).get('id') ?? '';
}

/** Creates a document with a button of the project page, and returns its address. */
export async function createDocument({ page, projectId }: TypingDesk, buttonName: string): Promise<string> {
  await openAddress(page, `#/project?id=${projectId}`);
  await button(page, buttonName).first().click();
  await page.waitForURL((url) => !url.hash.startsWith('#/project'));
  return new URL(page.url()).hash;
}

/** Opens a page of the program like a link does. */
export async function openAddress(page: Page, hash: string): Promise<void> {
  await page.evaluate((wanted) => {
    location.hash = wanted;
  }, hash);
}
