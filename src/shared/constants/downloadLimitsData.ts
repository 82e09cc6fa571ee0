/** More bytes than this are not taken from a page or a server for one saved file. Files of this computer may be larger. */
export const MAX_DOWNLOAD_BUFFER_BYTES = 1024 * 1024 * 1024;
