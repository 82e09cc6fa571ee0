// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import type { RendererJob } from '../../../../shared/channels/job.ts';
import { aiJobs } from '../../run/jobs.ts';
import {
  changeToolState,
  openToolState,
  readToolState,
  replacePicture,
  restoreToolState,
  showToolResult,
  type ToolState,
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

// Otherwise, the AI would change the next photo as the user has described it for the previous one.
it('gives each photo its own texts back, and keeps the model', async () => {
  const state = await showState('texts');
  const settingsAfter = async (source: ToolState['source'], chosen: ToolState['settings'] = {}) => {
    await act(async () => {
      openToolState('texts', { source });
      changeToolState('texts', { settings: { ...readToolState('texts').settings, ...chosen } });
    });
    return state().settings;
  };
  await settingsAfter(null, { wishes: 'oak', tier: 'fast' });
  expect(await settingsAfter(first)).toEqual({ wishes: 'oak', tier: 'fast' });
  expect(await settingsAfter({ ...first, nodeId: 'second' }, { tier: 'best' })).toEqual({ tier: 'best' });
  await act(
    async () =>
      void restoreToolState('texts', {
        source: { ...first, nodeId: 'third' },
        settings: { wishes: 'red', tier: 'good' },
      }),
  );
  expect(await settingsAfter(null)).toEqual({ tier: 'good' });
  expect(await settingsAfter(first)).toEqual({ wishes: 'oak', tier: 'good' });
  expect(await settingsAfter({ ...first, nodeId: 'third' })).toEqual({ wishes: 'red', tier: 'good' });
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
