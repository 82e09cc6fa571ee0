export function isDeck({ name }: File): boolean {
  return /\.pptx$/i.test(name);
}
