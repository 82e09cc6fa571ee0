/*
 * Runs the model parser on two files built in memory: a glTF file whose geometry lies at an
 * external address, and a text FBX file with two materials, of which only one has its texture
 * embedded. Neither test uses the network or a real DOM: the first replaces fetch, the second
 * replaces document. Both register the cleanup before they parse, so the globals are restored even
 * when an expectation fails.
 */
import type { Mesh, MeshPhongMaterial } from 'three';
import { expect, onTestFinished, test, vi } from 'vitest';
import { readModelObject } from './readModelObject.ts';

test('does not load any external address for a model', async () => {
  const fetched = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new Error('offline'));
  onTestFinished(() => fetched.mockRestore());
  // The JSON text begins with a brace, which leads readModelObject to its glTF branch. Three
  // positions of three four-byte floats make up the 36 bytes, so the file is consistent and the
  // loader really goes on to ask for the buffer.
  const model = {
    asset: { version: '2.0' },
    scenes: [{ nodes: [0] }],
    nodes: [{ mesh: 0 }],
    meshes: [{ primitives: [{ attributes: { POSITION: 0 } }] }],
    accessors: [{ bufferView: 0, componentType: 5126, count: 3, type: 'VEC3' }],
    bufferViews: [{ buffer: 0, byteLength: 36 }],
    buffers: [{ uri: 'https://example.com/who-looks', byteLength: 36 }],
  };
  await expect(readModelObject(new TextEncoder().encode(JSON.stringify(model)))).rejects.toThrow();
  // The replaced address still goes through fetch, so exactly one call is expected. It shows both
  // that the loader did want the buffer and that the external address was not requested.
  expect(fetched.mock.calls.map(([request]) => (request as Request).url)).toEqual(['data:,']);
});

/** Two faces with a texture each. Only the first texture is embedded. */
const FBX = `; FBX 7.4.0 project file
FBXHeaderExtension:  {
	FBXVersion: 7400
}
Objects:  {
	Geometry: 10, "Geometry::Faces", "Mesh" {
		Vertices: *18 {
			a: 0,0,0,1,0,0,1,1,0,2,0,0,3,0,0,3,1,0
		}
		PolygonVertexIndex: *6 {
			a: 0,1,-3,3,4,-6
		}
		LayerElementMaterial: 0 {
			MappingInformationType: "ByPolygon"
			ReferenceInformationType: "IndexToDirect"
			Materials: *2 {
				a: 0,1
			}
		}
	}
	Model: 20, "Model::Faces", "Mesh" {
		Version: 232
	}
	Material: 30, "Material::Green", "" {
		ShadingModel: "phong"
	}
	Material: 31, "Material::Wood", "" {
		ShadingModel: "phong"
	}
	Video: 40, "Video::green", "Clip" {
		RelativeFilename: "maps\\green.png"
		Content: ,
			"iVBORw0KGgo="
	}
	Video: 41, "Video::wood", "Clip" {
		RelativeFilename: "maps\\wood.jpg"
	}
	Texture: 50, "Texture::green", "" {
		FileName: "C:\\maps\\green.png"
	}
	Texture: 51, "Texture::wood", "" {
		FileName: "C:\\maps\\wood.jpg"
	}
}
Connections:  {
	C: "OO",20,0
	C: "OO",10,20
	C: "OO",30,20
	C: "OO",31,20
	C: "OP",50,30, "DiffuseColor"
	C: "OP",51,31, "DiffuseColor"
	C: "OO",40,50
	C: "OO",41,51
}
`;

test('waits for the embedded textures of an FBX file, and shows parts without their texture in their color', async () => {
  // An image that answers in a later task, after parse has returned. A texture gets its image only
  // with the load event, so without the wait in readFbx the green texture would count as missing
  // too. The wood texture arrives here as 'data:,' and therefore fails.
  class Picture extends EventTarget {
    set src(address: string) {
      setTimeout(() => this.dispatchEvent(new Event(address.startsWith('data:image/png') ? 'load' : 'error')));
    }
  }
  vi.stubGlobal('document', { createElementNS: () => new Picture() });
  onTestFinished(() => void vi.unstubAllGlobals());
  const model = await readModelObject(new TextEncoder().encode(FBX));
  const { material } = model.children[0] as Mesh<never, MeshPhongMaterial[]>;
  expect(material.map(({ name, map }) => [name, map?.image instanceof Picture])).toEqual([
    ['Green', true],
    ['Wood', false],
  ]);
  // The comparison above can't tell a removed texture from one without an image. Only null lets
  // the part show its own color.
  expect(material[1]?.map).toBeNull();
});
