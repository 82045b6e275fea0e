import { openPdfFiles } from "./commands";

/** Lets people drop PDFs anywhere on the window. What somebody else has taken, and other files, are left alone. */
export function installFileDrop(target: Window = window): () => void {
  const onDragOver = (event: DragEvent) => {
    if (!event.defaultPrevented && event.dataTransfer?.types.includes("Files")) event.preventDefault();
  };
  const onDrop = (event: DragEvent) => {
    if (event.defaultPrevented) return;
    const pdfs = [...(event.dataTransfer?.files ?? [])].filter(isPdf);
    if (pdfs.length === 0) return;
    event.preventDefault();
    void openPdfFiles(pdfs);
  };
  target.addEventListener("dragover", onDragOver);
  target.addEventListener("drop", onDrop);
  return () => {
    target.removeEventListener("dragover", onDragOver);
    target.removeEventListener("drop", onDrop);
  };
}

function isPdf({ name, type }: File): boolean {
  return /\.pdf$/i.test(name) || type === "application/pdf";
}
