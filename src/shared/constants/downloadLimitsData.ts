/** The maximum size of a file that a page or server provides for saving. Files on this computer may be larger. */
export const MAX_DOWNLOAD_BUFFER_BYTES = 1024 * 1024 * 1024;
