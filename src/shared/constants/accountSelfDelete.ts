/** What a deletion request must say word for word, so that no other request can be taken for one. */
export const ACCOUNT_SELF_DELETE_CONFIRMATION = 'DELETE MY ACCOUNT';
