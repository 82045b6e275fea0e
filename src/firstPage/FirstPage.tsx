import { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer";
import { useEffect, useRef, useState } from "react";
import type { Drawing } from "./firstDrawing";
import { showDrawing } from "./showDrawing";

/** Shows a drawing with its markups, to scroll and to zoom. */
export function FirstPage({ drawing }: { drawing: Promise<Drawing> }) {
  const host = useRef<HTMLElement>(null);
  const [problem, setProblem] = useState("");
  useEffect(() => {
    const viewer = new PdfViewer(host.current!, { margin: 4 });
    drawing
      .then((opened) => showDrawing(viewer, opened))
      .catch((error: unknown) => setProblem(error instanceof Error ? error.message : String(error)));
    return () => viewer.destroy();
  }, [drawing]);
  return (
    <>
      <main ref={host} style={{ position: "fixed", inset: 0, background: "#d3dae4" }} />
      {problem && (
        <p role="alert" style={{ position: "fixed", insetInline: 0, top: "45%", textAlign: "center" }}>
          {problem}
        </p>
      )}
    </>
  );
}
