/** Converts the colors of the program to the theme of the spreadsheet editor. */
import { defaultTheme } from '@univerjs/presets';

export const EDITOR_THEME = {
  ...defaultTheme,
  primary: {
    50: '#f1f4fc',
    100: '#e3e9f9',
    200: '#c8d4f3',
    300: '#a9bcec',
    400: '#8fb0f4',
    500: '#5b80dc',
    600: '#3a64cc',
    700: '#2f58bd',
    800: '#27499c',
    900: '#1f3a7c',
  },
};
