import { PictureViewer } from '../viewer/PictureViewer.tsx';
import { MaskLayer, type MaskTool } from './MaskLayer.tsx';
import { MaskTools } from './MaskTools.tsx';
import type { MaskEdit } from './useMask.ts';

interface MaskEditorProps {
  picture: HTMLImageElement;
  label: string;
  mask: MaskEdit;
  tools?: readonly MaskTool[];
}

/** A picture whose parts are selected by hand. Fills its parent. */
export function MaskEditor({ picture, label, mask, tools }: MaskEditorProps) {
  const size = { width: picture.naturalWidth, height: picture.naturalHeight };
  return (
    <PictureViewer size={size} label={label} tools={<MaskTools mask={mask} tools={tools} />}>
      <img src={picture.src} alt={label} draggable={false} />
      <MaskLayer size={size} shapes={mask.shapes} tool={mask.tool} brush={mask.brush} onDraw={mask.draw} />
    </PictureViewer>
  );
}
