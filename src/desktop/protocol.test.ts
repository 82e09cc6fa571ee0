/*
 * Checks that a detached session loses its listeners and its pending command rejects, while
 * another session still receives events.
 */
import { PassThrough } from 'node:stream';
import { expect, test, vi } from 'vitest';
import { connectProtocol } from './protocol.ts';

test('removes listeners and pending commands of a closed page', async () => {
  const output = new PassThrough();
  const protocol = connectProtocol({ input: new PassThrough(), output });
  const heard = { gone: vi.fn(), other: vi.fn() };
  const tell = (message: object) => output.write(`${JSON.stringify(message)}\0`);
  const loadAll = () => {
    for (const sessionId of ['gone', 'other']) tell({ method: 'Page.loadEventFired', params: {}, sessionId });
  };
  protocol.on('Page.loadEventFired', heard.gone, 'gone');
  protocol.on('Page.loadEventFired', heard.other, 'other');
  const command = protocol.session('gone').send('Page.reload');

  // Both sessions hear the first round, but only "other" hears the second, hence one call against
  // two.
  loadAll();
  tell({ method: 'Target.detachedFromTarget', params: { sessionId: 'gone' } });
  loadAll();
  await expect(command).rejects.toMatchObject({ code: 'browser_gone' });
  // Messages are handled in order, so once "other" has its second call, the event for "gone" has
  // already passed.
  await vi.waitFor(() => expect(heard.other).toHaveBeenCalledTimes(2));
  expect(heard.gone).toHaveBeenCalledTimes(1);
});
