/** The prompt page answers by going to this address with the button's id as the path. The name can never resolve. */
export const PROMPT_INTENT_ORIGIN = 'https://close-recovery.invalid';
