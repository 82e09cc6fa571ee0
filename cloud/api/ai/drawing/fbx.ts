/** Writes binary FBX files with an embedded texture. */
import type { TexturedMesh } from './glb.ts';

/**
 * The letter is written to the file and selects the encoding: `I`, `L` and `D` are single numbers,
 * `S` and `R` are text and raw bytes, `d` and `i` are arrays. The compiler doesn't check that
 * letter and value fit together.
 */
type Property = {
  type: 'I' | 'L' | 'D' | 'S' | 'R' | 'd' | 'i';
  value: number | string | Uint8Array | readonly number[];
};

interface FbxNode {
  name: string;
  properties: readonly Property[];
  children: readonly FbxNode[];
}

/**
 * Positions in the records have 32 bits, which suits versions below 7500. Later versions use 64
 * bits, so raising this number requires a different record layout.
 */
const VERSION = 7400;
/**
 * As long as a record head with an empty name: three 32-bit numbers and one length byte. It marks
 * the end of a list of records.
 */
const NULL_RECORD = Buffer.alloc(13);
const FOOTER_ID = Buffer.from('fabcab09d0c8d466b176fb831cf7267e', 'hex');
const FOOTER_END = Buffer.from('f85a8c6adef5d97eece90ce3758f290b', 'hex');
/** FBX files use centimeters. */
const UNITS = 100;
/**
 * Connections refer to objects by these numbers, so they must be distinct. 0 is reserved for the
 * root of the scene.
 */
const IDS = { geometry: 1001, model: 1002, material: 1003, texture: 1004, video: 1005 };

export function writeFbx(mesh: TexturedMesh): Uint8Array {
  // 23 bytes of signature, followed by the version in 4 bytes.
  const header = Buffer.alloc(27);
  header.write('Kaydara FBX Binary  \0\x1a\0', 'latin1');
  header.writeUInt32LE(VERSION, 23);
  const parts: Buffer[] = [header];
  // Must always equal the number of bytes before the next record, because the positions stored in
  // the records are counted from the start of the file.
  let offset = header.length;
  for (const record of documentOf(mesh)) {
    const bytes = encoded(record, offset);
    parts.push(bytes);
    offset += bytes.length;
  }
  parts.push(NULL_RECORD, FOOTER_ID, Buffer.alloc(4));
  offset += NULL_RECORD.length + FOOTER_ID.length + 4;
  const version = Buffer.alloc(4);
  version.writeUInt32LE(VERSION);
  // Pads to a multiple of 16 and always adds at least one byte: an offset of 1000 gets 8 bytes,
  // and 1008 gets 16.
  parts.push(Buffer.alloc(16 - (offset % 16)), version, Buffer.alloc(120), FOOTER_END);
  return Buffer.concat(parts);
}

/**
 * Builds the records in file order. As an example for the face corners, the triangle 4, 5, 6 is
 * written as 4, 5, -7.
 */
function documentOf({ positions, normals, places, triangles, texture }: TexturedMesh): FbxNode[] {
  // FBX marks the last corner of a face by writing its bitwise complement.
  const corners = triangles.map((corner, index) => (index % 3 === 2 ? -corner - 1 : corner));
  const layer = (type: string) => node('LayerElement', [], [node('Type', [text(type)]), node('TypedIndex', [int(0)])]);
  // The 0 is the index of the element within its kind, and the `TypedIndex` in `layer` refers to
  // it.
  const element = (name: string, mapping: string, reference: string, children: FbxNode[]) =>
    node(
      name,
      [int(0)],
      [
        node('Version', [int(101)]),
        node('Name', [text('')]),
        node('MappingInformationType', [text(mapping)]),
        node('ReferenceInformationType', [text(reference)]),
        ...children,
      ],
    );
  // Normals are stored directly for each corner, so shared vertices are repeated: two triangles
  // give 6 corners and 18 numbers. Texture coordinates stay shared and are looked up through
  // `UVIndex` instead.
  const cornerNormals = triangles.flatMap((corner) => normals.slice(corner * 3, corner * 3 + 3));
  // Flips the vertical texture coordinate, which is every second value: 0.25 becomes 0.75.
  const upwards = places.map((value, index) => (index % 2 ? 1 - value : value));
  const geometry = node(
    'Geometry',
    [long(IDS.geometry), text('Model\0\x01Geometry'), text('Mesh')],
    [
      node('GeometryVersion', [int(124)]),
      node('Vertices', [{ type: 'd', value: positions.map((value) => value * UNITS) }]),
      node('PolygonVertexIndex', [{ type: 'i', value: corners }]),
      element('LayerElementNormal', 'ByPolygonVertex', 'Direct', [
        node('Normals', [{ type: 'd', value: cornerNormals }]),
      ]),
      element('LayerElementUV', 'ByPolygonVertex', 'IndexToDirect', [
        node('UV', [{ type: 'd', value: upwards }]),
        node('UVIndex', [{ type: 'i', value: triangles }]),
      ]),
      element('LayerElementMaterial', 'AllSame', 'IndexToDirect', [node('Materials', [{ type: 'i', value: [0] }])]),
      node(
        'Layer',
        [int(0)],
        [node('Version', [int(100)]), ...['LayerElementNormal', 'LayerElementUV', 'LayerElementMaterial'].map(layer)],
      ),
    ],
  );
  // In the object names, the bytes 0 and 1 separate the name from its class. The picture is
  // embedded in `Video`, and the file names are mere labels for it.
  const objects = [
    geometry,
    node(
      'Model',
      [long(IDS.model), text('Model\0\x01Model'), text('Mesh')],
      [node('Version', [int(232)]), settings([])],
    ),
    node(
      'Material',
      [long(IDS.material), text('Surface\0\x01Material'), text('')],
      [
        node('Version', [int(102)]),
        node('ShadingModel', [text('phong')]),
        settings([setting('DiffuseColor', 'Color', '', [double(1), double(1), double(1)])]),
      ],
    ),
    node(
      'Texture',
      [long(IDS.texture), text('Picture\0\x01Texture'), text('')],
      [
        node('Type', [text('TextureVideoClip')]),
        node('Version', [int(202)]),
        node('Media', [text('Picture\0\x01Video')]),
        node('FileName', [text('texture.jpg')]),
        node('RelativeFilename', [text('texture.jpg')]),
      ],
    ),
    node(
      'Video',
      [long(IDS.video), text('Picture\0\x01Video'), text('Clip')],
      [
        node('Type', [text('Clip')]),
        node('UseMipMap', [int(0)]),
        node('Filename', [text('texture.jpg')]),
        node('RelativeFilename', [text('texture.jpg')]),
        node('Content', [{ type: 'R', value: texture }]),
      ],
    ),
  ];
  // Connects a child to its parent, in this order. With a property name the child is attached to
  // that property of the parent, as the texture is to `DiffuseColor`.
  const link = (from: number, to: number, property?: string) =>
    node('C', [text(property ? 'OP' : 'OO'), long(from), long(to), ...(property ? [text(property)] : [])]);
  // `Definitions` states a count of 1 for each kind. This holds as long as no two objects share a
  // kind.
  const kinds = [...new Set(objects.map(({ name }) => name))];
  // The axis settings make y point up, z to the front and x to the side. A scale factor of 1 means
  // centimeters, which matches `UNITS`.
  return [
    node('FBXHeaderExtension', [], [node('FBXHeaderVersion', [int(1003)]), node('FBXVersion', [int(VERSION)])]),
    node(
      'GlobalSettings',
      [],
      [
        node('Version', [int(1000)]),
        settings([
          setting('UpAxis', 'int', 'Integer', [int(1)]),
          setting('UpAxisSign', 'int', 'Integer', [int(1)]),
          setting('FrontAxis', 'int', 'Integer', [int(2)]),
          setting('FrontAxisSign', 'int', 'Integer', [int(1)]),
          setting('CoordAxis', 'int', 'Integer', [int(0)]),
          setting('CoordAxisSign', 'int', 'Integer', [int(1)]),
          setting('UnitScaleFactor', 'double', 'Number', [double(1)]),
        ]),
      ],
    ),
    node('Documents', [], [node('Count', [int(0)])]),
    node('References', []),
    node(
      'Definitions',
      [],
      [
        node('Version', [int(100)]),
        node('Count', [int(objects.length)]),
        ...kinds.map((kind) => node('ObjectType', [text(kind)], [node('Count', [int(1)])])),
      ],
    ),
    node('Objects', [], objects),
    node(
      'Connections',
      [],
      [
        link(IDS.model, 0),
        link(IDS.geometry, IDS.model),
        link(IDS.material, IDS.model),
        link(IDS.texture, IDS.material, 'DiffuseColor'),
        link(IDS.video, IDS.texture),
      ],
    ),
  ];
}

const node = (name: string, properties: readonly Property[], children: readonly FbxNode[] = []): FbxNode => ({
  name,
  properties,
  children,
});
const int = (value: number): Property => ({ type: 'I', value });
const long = (value: number): Property => ({ type: 'L', value });
const double = (value: number): Property => ({ type: 'D', value });
const text = (value: string): Property => ({ type: 'S', value });
const settings = (children: readonly FbxNode[]) => node('Properties70', [], children);
/**
 * The values follow four texts: name, type, kind and flags.
 */
const setting = (name: string, type: string, kind: string, values: readonly Property[]) =>
  node('P', [text(name), text(type), text(kind), text('A'), ...values]);

/** Each record contains its end position in the file, so it must know its start position. */
function encoded({ name, properties, children }: FbxNode, start: number): Buffer {
  // The properties are encoded first, because the head contains their total length.
  const values = Buffer.concat(properties.map(encodedProperty));
  const head = Buffer.alloc(13 + name.length);
  const parts: Buffer[] = [head, values];
  // For example, a `Count` record with one `I` property that starts at 27 has a head of 18 bytes
  // and 5 bytes of values, so it ends at 50.
  let end = start + head.length + values.length;
  for (const child of children) {
    // Each child starts where the previous one ended, so children have to be encoded in order.
    const bytes = encoded(child, end);
    parts.push(bytes);
    end += bytes.length;
  }
  // Only a list with children gets an end mark, and the mark counts towards the length of the
  // record.
  if (children.length) {
    parts.push(NULL_RECORD);
    end += NULL_RECORD.length;
  }
  // Written last, because the end is known only after all children are encoded. Beyond 32 bits
  // this call throws.
  head.writeUInt32LE(end, 0);
  head.writeUInt32LE(properties.length, 4);
  head.writeUInt32LE(values.length, 8);
  // The length is a single byte, so names can have at most 255 characters.
  head.writeUInt8(name.length, 12);
  head.write(name, 13, 'latin1');
  return Buffer.concat(parts);
}

function encodedProperty({ type, value }: Property): Buffer {
  const mark = Buffer.from(type, 'latin1');
  if (typeof value === 'number') {
    // `L` and `D` take 8 bytes. `BigInt` throws for fractions, so an `L` value must be an integer.
    const bytes = Buffer.alloc(type === 'I' ? 4 : 8);
    if (type === 'I') bytes.writeInt32LE(value);
    else if (type === 'L') bytes.writeBigInt64LE(BigInt(value));
    else bytes.writeDoubleLE(value);
    return Buffer.concat([mark, bytes]);
  }
  if (typeof value === 'string' || ArrayBuffer.isView(value)) {
    // Latin-1 gives one byte per character and keeps the control bytes in object names intact.
    const bytes = typeof value === 'string' ? Buffer.from(value, 'latin1') : value;
    const length = Buffer.alloc(4);
    length.writeUInt32LE(bytes.length);
    return Buffer.concat([mark, length, bytes]);
  }
  const size = type === 'd' ? 8 : 4;
  // The array head has three 32-bit numbers: the element count, the encoding and the byte length.
  // The encoding stays 0, which means uncompressed. Three `d` values take 12 + 24 = 36 bytes.
  const array = Buffer.alloc(12 + value.length * size);
  array.writeUInt32LE(value.length, 0);
  array.writeUInt32LE(value.length * size, 8);
  value.forEach((number, index) => {
    if (type === 'd') array.writeDoubleLE(number, 12 + index * size);
    else array.writeInt32LE(number, 12 + index * size);
  });
  return Buffer.concat([mark, array]);
}
