import { useMediaQuery } from '@mantine/hooks';

/** The same breakpoint as in the style sheets. */
const PHONE = '(max-width: 640px)';

/** For code outside of components, which only needs the current layout. */
export const isPhoneLayout = (): boolean => globalThis.matchMedia?.(PHONE).matches ?? false;

/** Returns true if the window is as narrow as a phone and shows the phone layout. */
export function useIsPhone(): boolean {
  return useMediaQuery(PHONE, false, { getInitialValueInEffect: false });
}
