// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { createEmptyVrProject } from '../../../../shared/vr/vrProjectSchema.ts';
import type { ProgressProps } from '../../../ui/Progress.tsx';
import { openTestScreen } from '../../../ui/testScreen.ts';
import { PublishDialog } from './PublishDialog.tsx';
import { publication } from './publication.ts';

const progress = vi.hoisted(() => vi.fn((_props: ProgressProps) => null));
vi.mock('../../../ui/index.ts', async (original) => ({ ...(await original<object>()), Progress: progress }));
vi.mock('../../../bridge/index.ts', async (original) => ({ ...(await original<object>()), invokeMain: vi.fn() }));

test('does not offer to cancel the publication of another tour', async () => {
  const [own, other] = [createEmptyVrProject('Loft'), createEmptyVrProject('Attic')];
  const running = { status: 'running', stage: 'uploading', percent: 50, files: null, isCanceling: false } as const;
  publication.setState({ ...running, projectId: own.id, canCancel: true });
  for (const project of [own, other]) {
    const { close } = await openTestScreen(<PublishDialog project={project} onClose={() => {}} onManage={() => {}} />);
    expect('onCancel' in (progress.mock.lastCall?.[0] ?? {})).toBe(project === own);
    close();
  }
});
