import { useMediaQuery } from '@mantine/hooks';

/** The same breakpoint as in the style sheets. */
const PHONE = '(max-width: 640px)';

/** Returns true if the window is as narrow as a phone and shows the phone layout. */
export function useIsPhone(): boolean {
  return useMediaQuery(PHONE, false, { getInitialValueInEffect: false });
}
