import { MantineProvider } from '@mantine/core';
import { Notifications } from '@mantine/notifications';
import { type ReactNode, useEffect, useLayoutEffect } from 'react';
import { useBoardTheme } from './appearance.ts';
import { ConfirmDialog } from './confirm.tsx';
import { mantineTheme } from './mantineTheme.ts';
import toastStyles from './toasts.module.css';
import { followWindowFocus } from './toasts.tsx';
import { followKeyboard } from './workArea.ts';
import './base.css';
import './tokens.css';
import './mantine.css';

/** Wraps every window page once, with the theme, dialogs and toasts. */
export function UiProvider({ children }: { children: ReactNode }) {
  const { theme } = useBoardTheme();
  useLayoutEffect(() => {
    document.documentElement.dataset.theme = theme;
  }, [theme]);
  useEffect(followWindowFocus, []);
  useEffect(followKeyboard, []);

  return (
    <MantineProvider theme={mantineTheme} forceColorScheme={theme} withCssVariables={false}>
      {children}
      <ConfirmDialog />
      <Notifications
        className={toastStyles.stack}
        position="bottom-right"
        zIndex={10_050}
        containerWidth={400}
        transitionDuration={160}
        limit={4}
      />
    </MantineProvider>
  );
}
