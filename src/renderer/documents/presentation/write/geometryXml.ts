/** A custom path. `pts` is a flat list of coordinates, `w` and `h` are the size of the coordinate system. */
export interface PathSpec {
  cmds: readonly { op: string; pts: readonly number[] }[];
  w: number;
  h: number;
}

const COMMANDS: Readonly<Record<string, string>> = {
  M: 'a:moveTo',
  L: 'a:lnTo',
  C: 'a:cubicBezTo',
  Q: 'a:quadBezTo',
};

export function customGeometryXml({ cmds, w, h }: PathSpec): string {
  const commands = cmds.map(({ op, pts }) => {
    const name = COMMANDS[op];
    if (!name) return '<a:close/>';
    const points = pts.flatMap((x, index) =>
      index % 2 === 0 ? [`<a:pt x="${Math.round(x)}" y="${Math.round(pts[index + 1] ?? 0)}"/>`] : [],
    );
    return `<${name}>${points.join('')}</${name}>`;
  });
  const path = `<a:path w="${Math.round(w)}" h="${Math.round(h)}">${commands.join('')}</a:path>`;
  const frame = '<a:avLst/><a:gdLst/><a:ahLst/><a:cxnLst/><a:rect l="0" t="0" r="r" b="b"/>';
  return `<a:custGeom>${frame}<a:pathLst>${path}</a:pathLst></a:custGeom>`;
}
