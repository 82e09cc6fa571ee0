// @vitest-environment jsdom
import { MantineProvider, Menu } from '@mantine/core';
import { act } from 'react';
import { expect, test } from 'vitest';
import { mantineTheme } from './mantineTheme.ts';
import { openTestScreen } from './testScreen.ts';

test('a menu disappears at once after a choice, so that the next letter reaches the text', async () => {
  const { close } = await openTestScreen(
    <MantineProvider theme={mantineTheme}>
      <Menu defaultOpened>
        <Menu.Target>
          <button type="button" />
        </Menu.Target>
        <Menu.Dropdown>
          <Menu.Item>Divider</Menu.Item>
        </Menu.Dropdown>
      </Menu>
    </MantineProvider>,
  );
  const entry = () => document.querySelector<HTMLElement>('[role="menuitem"]');
  expect(entry()).not.toBeNull();
  await act(async () => entry()?.click());
  expect(entry()).toBeNull();
  close();
});
