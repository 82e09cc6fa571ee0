/** Sorts files that were selected for a library: some must be handled elsewhere, and some can't be uploaded at all. */
import type { UploadAnswer } from '../../../../shared/channels/fileLibrary.ts';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { libraryFileFormat } from '../../../../shared/fileLibrary/boardFileLibraryFilePolicy.ts';
import { MAX_LIBRARY_FILE_BYTES } from '../../../../shared/limits.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

type Place = 'library' | keyof Omit<UploadAnswer, 'ids' | 'full' | 'firstLeftOut' | 'leftOut'>;

const OFFICE_FILE = /\.(hwpx?|docx|xlsx|xls|xlsm|ods|csv|pptx)$/i;
/** Boards can't keep other presentations as files, so users can store those in the library. */
const SLIDE_FILE = /\.(pdf|pptx?)$/i;
const IMAGE_FILE = /\.(jpe?g|png|gif|webp|avif|bmp|tiff?|svg|psd)$/i;
/** Paths of Windows devices, because checking one can block. */
const DEVICE_PATH = /^[\\/]{2}[?.]([\\/]|$)/;
/** These types are no longer accepted, but libraries contain such files from earlier releases. */
const REFUSED_EXTENSIONS = new Set(
  (
    '.3dmbak .3dm.bak .skb .ma .mb .hip .hiplc .hipnc .hda .hdalc .hdanc .ztl .zpr .goz .mud .lxo .lwo .lws .lw .lwb .lwm ' +
    '.3b .zprj .zpac .scad .csg .off .gts .gf .gft .iv .x .flt .u3d .wrl97 .x3db .x3dv .wrz'
  ).split(' '),
);
const BLEND_BACKUP = /^\.blend[1-9]\d*$/;

export async function sortChosenFiles(
  paths: readonly string[],
  { isOfficeEnabled, isChosen }: { isOfficeEnabled: boolean; isChosen: (path: string) => boolean },
): Promise<{ accepted: string[]; counts: Omit<UploadAnswer, 'ids'>; leftOut: string[] }> {
  const accepted: string[] = [];
  const leftOut: string[] = [];
  const counts = { unsupported: 0, skipped: 0, office: 0, slides: 0, images: 0 };
  for (const path of paths) {
    const place = isChosen(path) ? await placeOf(path, isOfficeEnabled) : 'skipped';
    if (place === 'library') {
      accepted.push(path);
      continue;
    }
    counts[place] += 1;
    leftOut.push(files.basename(path));
  }
  return { accepted, counts, leftOut };
}

async function placeOf(path: string, isOfficeEnabled: boolean): Promise<Place> {
  const status = DEVICE_PATH.test(path) ? null : await files.lstat(path).catch(() => null);
  if (!status?.isFile() || status.size < 1 || status.size > MAX_LIBRARY_FILE_BYTES) return 'skipped';
  const name = files.basename(path);
  if (isOfficeEnabled && OFFICE_FILE.test(name)) return 'office';
  if (SLIDE_FILE.test(name)) return 'slides';
  if (IMAGE_FILE.test(name)) return 'images';
  return takesFormat(name) ? 'library' : 'unsupported';
}

function takesFormat(name: string): boolean {
  try {
    const { group, extension } = libraryFileFormat(name);
    return group !== 'render' && !REFUSED_EXTENSIONS.has(extension) && !BLEND_BACKUP.test(extension);
  } catch (error) {
    // Queue a file with an invalid name, so that its row can show what is wrong.
    return codeOf(error) === 'file_library_name_invalid';
  }
}
