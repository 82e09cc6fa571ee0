// @vitest-environment jsdom
import { act, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { openTestScreen } from '../../ui/testScreen.ts';
import { followKeyboard } from '../../ui/workArea.ts';
import { type CreateReference, readCreateSettings } from '../tools/create.ts';

// Returning the key as the text lets the test find buttons and messages by their translation keys.
vi.mock('react-i18next', () => ({ useTranslation: () => ({ t: (key: string) => key }) }));
vi.mock('../kit/source/PictureGrid.tsx', () => ({ Thumbnail: () => null }));

import { References } from './CreateFields.tsx';

const referenceTo = (assetId: string): CreateReference => ({
  assetId,
  label: assetId,
  refPrompt: '',
  boardId: 'house',
});

/**
 * Holds the references as real state, so that adding or removing one renders `References` again
 * and its buttons come and go.
 */
function Dock() {
  const [references, setReferences] = useState([referenceTo('lamp')]);
  return (
    <div data-composer>
      <textarea data-prompt />
      <References
        boardId="house"
        assets={{} as never}
        settings={readCreateSettings({ references })}
        onChange={({ references: next = [] }) => setReferences(next)}
        addSelected={() => setReferences([...references, referenceTo('sofa')])}
      />
    </div>
  );
}

test('keeps the focus in the prompt when a button for a reference disappears', async () => {
  const { close } = await openTestScreen(<Dock />);
  const stopFollowing = followKeyboard();
  const prompt = document.querySelector<HTMLElement>('[data-prompt]');
  prompt?.focus();
  const click = (text: string) =>
    act(async () => {
      // The comparison is exact, so 'reference' does not match 'removeReference'. With several
      // matches, the first in the document is used.
      const button = [...document.querySelectorAll('button')].find(
        ({ textContent, ariaLabel }) => textContent === text || ariaLabel === text,
      );
      // Calling `click()` does not move the focus as a real mouse click would, so the button is
      // focused first. Otherwise the prompt would keep the focus and the test would prove nothing.
      button?.focus();
      button?.click();
    });
  await click('addSelected');
  expect([document.activeElement, document.body.textContent]).toEqual([
    prompt,
    expect.stringContaining('mostReferences'),
  ]);
  // Removing one of the two references makes room again, so 'addSelected' returns while the button
  // just clicked disappears.
  await click('reference');
  await click('removeReference');
  expect([document.activeElement, document.body.textContent]).toEqual([prompt, expect.stringContaining('addSelected')]);
  stopFollowing();
  close();
});
