/**
 * What users can do at most. The program and the local cloud enforce these limits, and texts show them by name:
 * "{{MAX_ASSET_BYTES, size}}". Limits that are equal only by chance have names of their own.
 */
const MB = 1024 ** 2;
const GB = 1024 ** 3;

/** A stored image, video or 3D model, of an account or a team. */
export const MAX_ASSET_BYTES = 20 * MB;
/** An image that the program scales down before it is stored. */
export const MAX_IMPORTED_IMAGE_BYTES = 256 * MB;
/** An image file that a user chooses for an AI tool. Larger files would exceed the memory of the window. */
export const MAX_AI_SOURCE_BYTES = 100 * MB;
/** A result of the video tool on a team board. */
export const MAX_TEAM_VIDEO_BYTES = 256 * MB;

/** A PDF, presentation or DWG drawing on a board. */
export const MAX_BOARD_DOCUMENT_BYTES = 50 * MB;
/** A Word, Hangul, Excel or PowerPoint file of a project. */
export const MAX_OFFICE_FILE_BYTES = 50 * MB;
export const MAX_OFFICE_PREVIEW_BYTES = 2 * MB;
export const MAX_CSV_BYTES = 32 * MB;
/** The content of a sheet, measured as text on the server. */
export const MAX_SHEET_BYTES = 2 * MB;
/** A PDF from which slides are made. */
export const MAX_SLIDES_PDF_BYTES = 256 * MB;

/** A file in the files of a project. Decimal gigabytes, so slightly less than 2 GiB. */
export const MAX_LIBRARY_FILE_BYTES = 2_000_000_000;
/** A file in the library of this computer. The window reads it as a whole. */
export const MAX_LOCAL_LIBRARY_FILE_BYTES = 500 * MB;
export const MAX_ONLINE_LIBRARY_FILE_BYTES = 20 * MB;
export const MAX_FAVORITES = 200;

/** Longer titles are shortened wherever a tour is read, stored or published. */
export const MAX_TOUR_TITLE_LENGTH = 120;
export const MAX_TOUR_PANORAMA_BYTES = GB;
export const MAX_TOUR_PANORAMA_MEGAPIXELS = 48;
export const MAX_TOUR_VIDEO_BYTES = 200 * MB;
export const MAX_TOUR_AUDIO_BYTES = 50 * MB;
export const MAX_TOUR_FLOORPLAN_BYTES = 50 * MB;
/** A file of a tour that is copied to the cloud. */
export const MAX_TOUR_CLOUD_FILE_BYTES = 512 * MB;
export const MAX_PUBLISHED_TOUR_FILES = 255;
export const MAX_PUBLISHED_TOUR_BYTES = 2 * GB;
export const MAX_PUBLISHED_TOUR_VIDEO_BYTES = GB;

/**
 * The server enforces it.
 * @public Only texts use it.
 */
export const MAX_BOARDS_PER_PROJECT = 20;
export const MAX_SLIDES = 500;
export const MAX_SLIDES_IMAGES = 1000;

/** The name of an account, as other people see it. The server counts UTF-16 code units. */
export const MAX_DISPLAY_NAME_LENGTH = 120;
export const MAX_TEAM_NAME_LENGTH = 120;
export const MAX_FOLDER_NAME_LENGTH = 120;
export const MAX_BOARD_NAME_LENGTH = 80;
export const MAX_SLIDES_TITLE_LENGTH = 120;
/** Titles of pages, sheets and office files. */
export const MAX_DOCUMENT_TITLE_LENGTH = 200;

/** How long deleted items can be restored. The procedures in `cloud/schema` contain it, too. */
export const DAYS_IN_TRASH = 30;
