import { createTheme, type OptionsFilter } from '@mantine/core';
import { matchesQuery } from '../../shared/records/matchesQuery.ts';

/** The same layers as in tokens.css. Mantine needs them as numbers. */
export const LAYER = { dialog: 10_000, popover: 10_100, question: 10_200, tooltip: 10_300 };
const floating = {
  zIndex: LAYER.popover,
  // A menu that fades out would still take the next letters.
  transitionProps: { transition: 'fade', duration: 120, exitDuration: 0 },
} as const;

/** `useEscape` handles Escape, because it closes only the topmost of several layers. */
const dialog = {
  zIndex: LAYER.dialog,
  centered: true,
  closeOnEscape: false,
  transitionProps: { transition: 'fade', duration: 120 },
} as const;

/** As in all other searches, "한남동빌라" also finds "한남동 빌라". Mantine compares the spaces, too. */
const findOptions: OptionsFilter = ({ options, search }) =>
  options.flatMap((option) => {
    if (!('group' in option)) return matchesQuery(option.label, search) ? option : [];
    const items = option.items.filter(({ label }) => matchesQuery(label, search));
    return items.length > 0 ? { ...option, items } : [];
  });

/** Sizes and colors are in mantine.css. This file has only the settings that Mantine reads in JavaScript. */
export const mantineTheme = createTheme({
  cursorType: 'default',
  respectReducedMotion: true,
  fontFamily: 'var(--sorn-font)',
  components: {
    Input: { defaultProps: { size: 'md' } },
    InputWrapper: { defaultProps: { inputWrapperOrder: ['label', 'input', 'error', 'description'] } },
    Modal: { defaultProps: dialog },
    ModalRoot: { defaultProps: dialog },
    Popover: { defaultProps: floating },
    Combobox: { defaultProps: floating },
    Menu: { defaultProps: { ...floating, offset: 4 } },
    Tooltip: { defaultProps: { ...floating, zIndex: LAYER.tooltip, openDelay: 500, offset: 6 } },
    Select: { defaultProps: { filter: findOptions } },
    Slider: { defaultProps: { size: 4, thumbSize: 14 } },
    Switch: { defaultProps: { size: 'sm', withThumbIndicator: false } },
    Checkbox: { defaultProps: { size: 'xs' } },
    Radio: { defaultProps: { size: 'xs' } },
    SegmentedControl: { defaultProps: { size: 'sm', transitionDuration: 120, withItemsBorders: false } },
  },
});
