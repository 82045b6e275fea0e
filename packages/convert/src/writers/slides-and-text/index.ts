export { toPptx } from "./slides";
export { toHtml, toRtf, toText } from "./texts";
