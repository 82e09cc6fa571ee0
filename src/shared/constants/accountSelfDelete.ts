/** A request to delete an account must contain exactly this text, so that no other request can do it by accident. */
export const ACCOUNT_SELF_DELETE_CONFIRMATION = 'DELETE MY ACCOUNT';
