// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { UpdateState } from '../../../shared/channels/app.ts';
import type { Toast } from '../../ui/index.ts';
import { createUpdateNotice } from './updateNotice.ts';
import { restartForUpdate } from './useAppUpdateState.ts';

const confirm = vi.hoisted(() => vi.fn(async () => false));
vi.mock('../../ui/index.ts', () => ({ addToast: vi.fn(), dismissToast: vi.fn(), confirm }));

const ready: UpdateState = { status: 'ready', version: '1.4.0', restarting: false, reminder: 0 };

test('shows an update once, repeats it on request, and explains why a restart has to wait', async () => {
  const add = vi.fn<(toast: Toast) => void>();
  const notice = createUpdateNotice({ add, dismiss: () => {}, restart: async () => ({ ok: false, reason: 'busy' }) });
  notice.show({ ...ready, status: 'downloading' });
  notice.show(ready);
  notice.show(ready);
  expect(add).toHaveBeenCalledTimes(1);
  notice.show({ ...ready, reminder: 1 });
  expect(add).toHaveBeenCalledTimes(2);

  add.mock.lastCall?.[0].actions?.[0]?.onClick();
  await vi.waitFor(() => expect(add).toHaveBeenCalledTimes(3));
  expect(add.mock.lastCall?.[0]).toMatchObject({ type: 'info', replaceKey: 'desktop-update' });
});

test('asks before a restart without a connection, because no project could be opened after it', async () => {
  const invoke = vi.fn(async () => ({ ok: true }));
  vi.stubGlobal('tarvexbrdBridge', { invoke });
  const onLine = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  expect(await restartForUpdate()).toEqual({ ok: false, reason: 'canceled' });
  expect(invoke).not.toHaveBeenCalled();
  confirm.mockResolvedValueOnce(true);
  expect(await restartForUpdate()).toEqual({ ok: true });
  onLine.mockReturnValue(true);
  expect(await restartForUpdate()).toEqual({ ok: true });
  expect(confirm).toHaveBeenCalledTimes(2);
});
