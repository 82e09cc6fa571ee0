/** An image as the canvas library writes it: its look, address, position, size and clip path. */
const IMAGE =
  /<image ([^>]*)xlink:href="(blob:[^"]+)" (x="[^"]+" y="[^"]+") (width="[^"]+" height="[^"]+")([^>]*)><\/image>/g;

/**
 * Replaces the images of an SVG with references, so that the same image on many pages is embedded only once. `share` gets
 * the address and size of an image and returns the id of its definition.
 */
export function referToImages(svg: string, share: (address: string, size: string) => string | null): string {
  return svg.replace(IMAGE, (image, look, address, place, size, more) => {
    const id = share(address, size);
    // The group has the clip path, because the position of `use` would move it.
    return id ? `<g ${look}${more}><use xlink:href="#${id}" ${place}></use></g>` : image;
  });
}
