/** Builds small ONNX models in code. The format is a protocol buffer; only the required fields are supported. */

type Attribute = number | readonly number[];

export interface GraphTensor {
  name: string;
  /** Text is the name of a dimension whose size is only known at run time. */
  shape: readonly (number | string)[];
  /** The default is "float". */
  type?: keyof typeof TYPES;
}

export interface OnnxGraph {
  /** Adds an operation and returns the name of its result. */
  add(operation: string, inputs: readonly string[], attributes?: Readonly<Record<string, Attribute>>): string;
  constant(values: readonly number[], shape?: readonly number[], type?: 'float' | 'int64'): string;
  /** `outputs` assigns public names to results. */
  build(ports: { inputs: readonly GraphTensor[]; outputs: readonly (GraphTensor & { from: string })[] }): Uint8Array;
}

const OPERATOR_SET = 17;
const FORMAT_VERSION = 8;
const TYPES = { float: 1, int64: 7 } as const;
const ATTRIBUTE_TYPES = { int: 2, ints: 7 } as const;

export function createOnnxGraph(name: string): OnnxGraph {
  const nodes: Buffer[] = [];
  const constants: Buffer[] = [];

  function addNode(
    operation: string,
    inputs: readonly string[],
    output: string,
    attributes: Record<string, Attribute>,
  ) {
    const fields = Object.entries(attributes).map(([key, value]) => message(5, [text(1, key), ...attributeOf(value)]));
    nodes.push(message(1, [...inputs.map((input) => text(1, input)), text(2, output), text(4, operation), ...fields]));
    return output;
  }

  return {
    add: (operation, inputs, attributes = {}) => addNode(operation, inputs, `n${nodes.length}`, attributes),
    constant(values, shape = [values.length], type = 'float') {
      const id = `c${constants.length}`;
      const bytes =
        type === 'float'
          ? Buffer.from(Float32Array.from(values).buffer)
          : Buffer.from(BigInt64Array.from(values, BigInt).buffer);
      const dimensions = shape.map((side) => integer(1, side));
      constants.push(message(5, [...dimensions, integer(2, TYPES[type]), text(8, id), bytesField(9, bytes)]));
      return id;
    },
    build({ inputs, outputs }) {
      for (const output of outputs) addNode('Identity', [output.from], output.name, {});
      const graph = message(7, [
        ...nodes,
        text(2, name),
        ...constants,
        ...inputs.map((tensor) => message(11, portOf(tensor))),
        ...outputs.map((tensor) => message(12, portOf(tensor))),
      ]);
      const operators = message(8, [text(1, ''), integer(2, OPERATOR_SET)]);
      return Buffer.concat([integer(1, FORMAT_VERSION), graph, operators]);
    },
  };
}

function attributeOf(value: Attribute): Buffer[] {
  if (typeof value === 'number') return [integer(3, value), integer(20, ATTRIBUTE_TYPES.int)];
  return [...value.map((item) => integer(8, item)), integer(20, ATTRIBUTE_TYPES.ints)];
}

function portOf({ name, shape, type = 'float' }: GraphTensor): Buffer[] {
  const sides = shape.map((side) => message(1, [typeof side === 'number' ? integer(1, side) : text(2, side)]));
  return [text(1, name), message(2, [message(1, [integer(1, TYPES[type]), message(2, sides)])])];
}

function integer(field: number, value: number): Buffer {
  return Buffer.concat([variable(field * 8), variable(value)]);
}

function text(field: number, value: string): Buffer {
  return bytesField(field, Buffer.from(value));
}

function message(field: number, parts: readonly Buffer[]): Buffer {
  return bytesField(field, Buffer.concat(parts));
}

function bytesField(field: number, bytes: Buffer): Buffer {
  return Buffer.concat([variable(field * 8 + 2), variable(bytes.length), bytes]);
}

/** Encodes a number as a protobuf varint: seven bits per byte, lowest bits first. */
function variable(value: number): Buffer {
  const bytes: number[] = [];
  let rest = value;
  while (rest > 127) {
    bytes.push((rest % 128) + 128);
    rest = Math.floor(rest / 128);
  }
  return Buffer.from([...bytes, rest]);
}
