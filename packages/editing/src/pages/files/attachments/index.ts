export { cleanAttachmentName } from "./attachmentNames";
export { addAttachmentsToFile, readAttachment, removeAttachments, removeStoredFile } from "./documentAttachments";
export { EmbeddedFiles } from "./embeddedFiles";
export { embeddedStream, embedFile, type FileToAttach, pdfDateToIso } from "./fileSpecifications";
export {
  type AttachmentList,
  type EmbeddedAttachment,
  listAttachments,
  listAttachmentsIn,
  type PageAttachment,
} from "./listAttachments";
export {
  addPageAttachments,
  PAGE_ATTACH_LIMITS,
  readPageAttachment,
  removePageAttachment,
  setPageAttachmentRect,
} from "./pageAttachments";
