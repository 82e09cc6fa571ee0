/**
 * The prompt page reports the clicked button by navigating to this address, with the button's id as the path. The
 * domain can never exist.
 */
export const PROMPT_INTENT_ORIGIN = 'https://close-recovery.invalid';
