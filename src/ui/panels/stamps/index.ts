export { DynamicStampList } from "./DynamicStampList";
export { ImageStampForm } from "./ImageStampForm";
