/** One picture for all shapes of a page, which may have thousands of links. It is sharp at every zoom. */
export function pictureOfShapes(shapes: readonly SVGElement[]): SVGElement {
  const picture = svgElement("svg", { width: 1, height: 1, overflow: "visible" });
  picture.append(...shapes);
  return picture;
}

export function svgElement(name: string, attributes: Readonly<Record<string, number | string>>): SVGElement {
  const element = document.createElementNS("http://www.w3.org/2000/svg", name) as SVGElement;
  for (const [attribute, value] of Object.entries(attributes)) element.setAttribute(attribute, String(value));
  return element;
}
