// @vitest-environment jsdom
import { act, useRef, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { openTestScreen } from '../../ui/testScreen.ts';
import { type CreateReference, readCreateSettings } from '../tools/create.ts';

vi.mock('react-i18next', () => ({ useTranslation: () => ({ t: (key: string) => key }) }));
vi.mock('../kit/source/PictureGrid.tsx', () => ({ Thumbnail: () => null }));

import { References } from './CreateFields.tsx';

const referenceTo = (assetId: string): CreateReference => ({
  assetId,
  label: assetId,
  refPrompt: '',
  boardId: 'house',
});

function Dock() {
  const [references, setReferences] = useState([referenceTo('lamp')]);
  const prompt = useRef<HTMLTextAreaElement>(null);
  return (
    <>
      <textarea ref={prompt} data-prompt />
      <References
        boardId="house"
        assets={{} as never}
        settings={readCreateSettings({ references })}
        onChange={({ references: next = [] }) => setReferences(next)}
        addSelected={() => setReferences([...references, referenceTo('sofa')])}
        focusPrompt={() => prompt.current?.focus()}
      />
    </>
  );
}

test('keeps the focus in the prompt when a button for a reference disappears', async () => {
  const { close } = await openTestScreen(<Dock />);
  const prompt = document.querySelector('[data-prompt]');
  const click = (text: string) =>
    act(async () => {
      const button = [...document.querySelectorAll('button')].find(
        ({ textContent, ariaLabel }) => textContent === text || ariaLabel === text,
      );
      button?.focus();
      button?.click();
    });
  await click('addSelected');
  expect([document.activeElement, document.body.textContent]).toEqual([
    prompt,
    expect.stringContaining('mostReferences'),
  ]);
  await click('reference');
  await click('removeReference');
  expect([document.activeElement, document.body.textContent]).toEqual([prompt, expect.stringContaining('addSelected')]);
  close();
});
