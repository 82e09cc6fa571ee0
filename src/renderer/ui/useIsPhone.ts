import { useMediaQuery } from '@mantine/hooks';

/** As in the style sheets. */
const PHONE = '(max-width: 640px)';

/** Whether the window is as narrow as a phone, and shows the layout for phones. */
export function useIsPhone(): boolean {
  return useMediaQuery(PHONE, false, { getInitialValueInEffect: false });
}
