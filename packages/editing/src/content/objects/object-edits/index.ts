export { deletePageObjects, movePageObjects, recolourPageObjects } from "./changeObjects";
export type { PathColours } from "./objectEdit";
