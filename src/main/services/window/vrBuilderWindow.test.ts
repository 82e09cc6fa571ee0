import { expect, test } from 'vitest';
import { createFakeChannels, createFakeWindow } from './fakeWindow.ts';
import { createVrBuilderWindowKeeper } from './vrBuilderWindow.ts';

test.each([
  ['is running', 'Keep open', true, 'canceled'],
  ['is running', 'Close', true, 'saved'],
  ['has ended', '', false, 'saved'],
])(
  'asks before the main window ends a publication without a window: it %s, "%s"',
  async (_, button, isPublishing, outcome) => {
    const { window } = createFakeWindow();
    const desktop = {
      application: { locale: 'en-US' },
      windows: { create: () => window },
      dialogs: { message: async ({ buttons }: { buttons: string[] }) => buttons.indexOf(button) },
    };
    const keeper = createVrBuilderWindowKeeper();
    await keeper.open(
      {
        desktop: desktop as never,
        registry: createFakeChannels().channels,
        windowOptions: () => ({}) as never,
        load: async () => {},
        findMainWindow: () => null,
      },
      { onClosed: () => {}, isPublishing: () => isPublishing },
    );
    window.destroy();
    expect(await keeper.saveForMainWindow()).toBe(outcome);
  },
);
