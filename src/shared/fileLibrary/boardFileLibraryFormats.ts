/**
 * The file types that a board's library accepts, by group. The API server uses the same table. Never remove an
 * extension, because existing files with it still need their icon and download.
 */
const FORMATS = {
  image:
    'jpg jpeg jpe jfif png gif webp avif bmp dib tif tiff svg heic heif jxl jp2 ico tga hdr exr dds pcx ' +
    'dng cr2 cr3 nef arw orf rw2 raf pef srw',
  design:
    'psd psb ai eps indd idml indt cdr afdesign afphoto afpub xd sketch fig xcf kra clip procreate ase aco abr cube look 3dl',
  document: 'pdf hwp hwpx hwt doc docx docm dotx odt rtf txt md pages xps epub',
  sheet: 'xls xlsx xlsm xlsb ods csv tsv numbers',
  slides: 'ppt pptx pptm ppsx odp key',
  schedule: 'mpp mpx xer ics',
  cad: 'dwg dxf dwt dws dwf dwfx dgn pln pla vwx vwxp layout ctb stb shx lin pat',
  bim: 'rvt rfa rte rft ifc ifczip ifcxml nwd nwc nwf gsm bcf bcfzip gbxml',
  native3d:
    'skp skb 3dm 3dmbak 3dm.bak gh ghx max blend c4d ma mb hip hiplc hipnc hda hdalc hdanc ztl zpr goz mud lxo lwo lws lw ' +
    'lwb lwm 3b zprj zpac scad csg f3d f3z ipt iam idw sldprt sldasm slddrw catpart catproduct prt asm fcstd spp',
  exchange3d:
    'fbx obj mtl stl ply gltf glb dae 3ds usd usda usdc usdz abc step stp iges igs x_t x_b sat 3mf amf jt 3dxml ' +
    'wrl vrml wrl97 wrz x3d x3db x3dv off gts gf gft iv x flt u3d',
  pointCloud: 'e57 las laz pts ptx xyz pcd rcp rcs fls',
  material: 'sbsar sbs mat mdl mtlx ies ldt vrmat axf',
  render:
    'vrscene vrmesh vrmap vrlmap vrst vrimg ass rib ocs orbx mi mxs mxi ksp bip cgeo cxr uvwproxy lxs pigm drs tm ' +
    'ls8 ls9 ls10 ls11 ls12 vdb',
  video: 'mp4 m4v mov webm avi mkv wmv mpg mpeg ogv mts m2ts 3gp flv',
  audio: 'mp3 m4a aac wav flac ogg oga opus wma aif aiff',
  font: 'ttf otf ttc woff woff2',
  map: 'shp dbf prj kml kmz geojson gpx dem',
  archive: 'zip 7z rar tar tar.gz tgz tar.bz2 tar.xz gz bz2 xz alz egg',
} as const;

/**
 * Derived from the keys of the table, so a new group there extends this type and, through the
 * `Record` below, the exported lists. `Object.fromEntries` loses the names of the keys, and the
 * cast restores them without a check. The lists are split at single spaces, so each joined string
 * except the last must end with one: without it, "pcx " and "dng" would become ".pcxdng". A
 * doubled space would add the extension ".". A dot inside a name is kept, so "tar.gz" becomes
 * ".tar.gz". Renaming "native3d" also affects `findFormat`, which returns it for numbered Blender
 * backups.
 */
export type BoardFileLibraryGroup = keyof typeof FORMATS;

/** Extensions in lower case, with the leading dot. */
export const boardFileLibraryFormats = Object.freeze(
  Object.fromEntries(
    Object.entries(FORMATS).map(([group, names]) => [group, Object.freeze(names.split(' ').map((name) => `.${name}`))]),
  ),
) as Readonly<Record<BoardFileLibraryGroup, readonly string[]>>;
