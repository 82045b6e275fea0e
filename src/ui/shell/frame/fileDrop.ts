import { isPdfFile } from "@app/model/pdfFiles";
import { openPdfFiles } from "./commands";

/** Lets people drop PDFs anywhere on the window. What somebody else has taken is left alone, and other files do nothing. */
export function installFileDrop(target: Window = window): () => void {
  const onDragOver = (event: DragEvent) => {
    if (!event.defaultPrevented && event.dataTransfer?.types.includes("Files")) event.preventDefault();
  };
  const onDrop = (event: DragEvent) => {
    if (event.defaultPrevented || !event.dataTransfer?.types.includes("Files")) return;
    event.preventDefault(); // or the browser would leave the page for the file
    const pdfs = [...event.dataTransfer.files].filter(isPdfFile);
    if (pdfs.length > 0) void openPdfFiles(pdfs);
  };
  target.addEventListener("dragover", onDragOver);
  target.addEventListener("drop", onDrop);
  return () => {
    target.removeEventListener("dragover", onDragOver);
    target.removeEventListener("drop", onDrop);
  };
}
