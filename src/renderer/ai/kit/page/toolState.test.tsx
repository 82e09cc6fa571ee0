// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import type { RendererJob } from '../../../../shared/channels/job.ts';
import { aiJobs } from '../../run/jobs.ts';
import { type AiTool, registerAiTools } from '../../tools/registry.ts';
import {
  changeToolState,
  fillToolState,
  openToolState,
  replacePicture,
  restoreToolState,
  showToolResult,
  type ToolState,
  undoRestore,
  useIsStarting,
  useToolState,
  whileStarting,
} from './toolState.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const photo = { assetId: 'photo', name: '' };
const first = { ...photo, boardId: 'board', nodeId: 'first' };

const State = ({ tool }: { tool: string }) => JSON.stringify(useToolState(tool));
const Busy = ({ tool }: { tool: string }) => String(useIsStarting(tool));

async function showState(tool: string): Promise<() => ToolState> {
  const screen = document.createElement('div');
  await act(async () => createRoot(screen).render(<State tool={tool} />));
  return () => JSON.parse(screen.textContent);
}

// Copies of a photo have the same asset. The result for a copy must not be added to the photo of the last session.
it.each([
  ['a copy on the same board', { ...first, nodeId: 'copy' }, { ...first, nodeId: 'copy' }],
  ['a copy on another board', { ...first, boardId: 'other' }, { ...first, boardId: 'other' }],
  ['a picture whose board is unknown', { ...photo, boardId: null, nodeId: null }, first],
])('opens %s after a restart', async (tool, source, expected) => {
  const state = await showState(tool);
  await act(async () => {
    changeToolState(tool, { source });
    fillToolState(tool, { source: first, settings: { size: 1 } });
  });
  expect(state().source).toEqual(expected);
});

// Otherwise, the photo of one client would be added to the board of another.
it.each([
  ['the same project', 'board', first],
  ['another project', 'other', null],
  ['the history only', null, first],
])('opens a page for %s without a photo after a restart', async (tool, boardId, expected) => {
  const state = await showState(tool);
  await act(async () => {
    openToolState(tool, { boardId });
    fillToolState(tool, { source: first, settings: { size: 1 } });
  });
  expect(state()).toMatchObject({ source: expected, boardId, settings: { size: 1 } });
});

// Otherwise, the user would pay for a model that has the front of one chair and the back of another.
it.each(['in the same session', 'after a restart'])('removes the other sides of another object %s', async (tool) => {
  registerAiTools([{ id: tool, pictureSettings: ['views'] } as unknown as AiTool]);
  const state = await showState(tool);
  const chair = { source: first, settings: { views: 'sides of the chair', quadMesh: true } };
  const sofa = { assetId: 'sofa', name: '', boardId: 'board', nodeId: 'sofa' };
  await act(async () => {
    if (tool === 'in the same session') changeToolState(tool, chair);
    openToolState(tool, { source: sofa });
    fillToolState(tool, chair);
  });
  expect(state()).toMatchObject({ source: sofa, settings: { quadMesh: true } });
  expect(state().settings).not.toHaveProperty('views');
});

const shown = { kind: 'run', jobId: 'job', boardId: 'board', source: first } as const;

// While a run starts, the user can already open another picture. There, "Try again" would send that one.
it.each([
  ['shows a new run', first, { shown, source: { ...first, nodeId: 'added' } }],
  ['hides a new run while another picture is open', { ...first, nodeId: 'other' }, { shown: null }],
])('%s', async (tool, open, expected) => {
  const state = await showState(tool);
  await act(async () => {
    changeToolState(tool, { source: open });
    showToolResult(
      tool,
      { source: first, settings: {} },
      { settings: {}, shown, source: { ...first, nodeId: 'added' } },
    );
  });
  expect(state()).toMatchObject({ source: open, ...expected });
});

// Otherwise, the user would start the same run again and pay twice.
it.each<[string, 'processing' | 'success' | 'failed', Partial<ToolState>, boolean]>([
  ['shows a run again', 'processing', {}, true],
  ['shows a run again for the same photo', 'processing', { source: { ...first }, boardId: 'board' }, true],
  ['shows a result that arrived on another page', 'success', { source: first }, true],
  ['shows the photo of an earlier result if the user opens it again', 'success', { source: { ...first } }, false],
  ['shows the photo of a failed run if the user opens it again', 'failed', { source: { ...first } }, false],
  ['hides the run of another photo', 'processing', { source: { ...first, nodeId: 'other' } }, false],
  ['hides the run of another project', 'processing', { boardId: 'other' }, false],
])('%s', async (tool, status, changes, isShown) => {
  aiJobs.store.setState({ jobs: new Map([['job', { status } as RendererJob]]) });
  const state = await showState(tool);
  await act(async () => {
    changeToolState(tool, { source: first, shown });
    openToolState(tool, changes);
  });
  expect(state().shown).toEqual(isShown ? shown : null);
});

it.each(['in the same session', 'after a restart'])('keeps the adjustments of all pictures %s', async (start) => {
  const tool = `adjustments ${start}`;
  registerAiTools([{ id: tool, pictureSettings: 'all' } as unknown as AiTool]);
  const picture = (assetId: string) => ({ assetId, name: '', boardId: 'board', nodeId: assetId });
  const [adjusted, reopened, other] = [picture('adjusted'), picture('reopened'), picture('other')];
  const own = { source: adjusted, settings: { light: 1 }, pictureSettings: { 'board/reopened': { light: 2 } } };
  const state = await showState(tool);
  const open = async (source: ToolState['source']) => {
    await act(async () => openToolState(tool, { source }));
    return state().settings;
  };
  await act(async () => {
    if (start === 'in the same session') changeToolState(tool, own);
    restoreToolState(tool, { source: reopened, settings: { light: 3 } });
    fillToolState(tool, own);
  });
  expect(await open(adjusted)).toEqual({ light: 1 });
  expect(await open(reopened)).toEqual({ light: 3 });
  await open(other);
  await act(async () => {
    changeToolState(tool, { settings: { light: 4 } });
    undoRestore(tool);
  });
  expect(state()).toMatchObject({ source: adjusted, settings: { light: 1 } });
  expect(await open(other)).toEqual({ light: 4 });
  expect(await open(reopened)).toEqual({ light: 2 });
});

it.each(['has started', 'could not be started'])(
  'stays busy on a page that the user returns to, until the run %s',
  async (end) => {
    const prepared = Promise.withResolvers<void>();
    const starting = whileStarting('slow', () => prepared.promise).catch(() => {});
    const screen = document.createElement('div');
    await act(async () => createRoot(screen).render(<Busy tool="slow" />));
    expect(screen.textContent).toBe('true');
    await act(async () => {
      if (end === 'has started') prepared.resolve();
      else prepared.reject(new Error('offline'));
      await starting;
    });
    expect(screen.textContent).toBe('false');
  },
);

it.each([
  ['of the previous photo', 'board', 'other'],
  ['that nobody has chosen', undefined, 'other'],
  ['that the user has chosen', 'chosen', 'chosen'],
  ['"History only"', null, null],
])('replaces a photo, and the destination %s if necessary', async (tool, boardId, expected) => {
  const state = await showState(tool);
  await act(async () => {
    changeToolState(tool, { source: first, ...(boardId !== undefined && { boardId }) });
    replacePicture(tool, { ...first, assetId: 'next', boardId: 'other' });
  });
  expect(state().boardId).toBe(expected);
});
