/** Switches of the features that stand, as the local cloud serves them. */
export const FULL_PRODUCT = {
  PROJECT_WRITE_LEASE_ENABLED: '1',
  ASSET_UPLOAD_SERVER_CUTOVER_ENABLED: '1',
  ACCOUNT_SELF_DELETE_SERVER_CUTOVER_ENABLED: '1',
  PERSONAL_BOARD_TRASH_UI_ENABLED: '1',
  APPLE_SIGNIN_ENABLED: '1',
} as const;
