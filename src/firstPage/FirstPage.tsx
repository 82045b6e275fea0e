import { GlobalWorkerOptions, getDocument } from "pdfjs-dist";
import workerUrl from "pdfjs-dist/build/pdf.worker.min.mjs?url";
import { useEffect, useRef, useState } from "react";
import type { Drawing } from "./firstDrawing";

GlobalWorkerOptions.workerSrc = workerUrl;

/** Data files that the renderer fetches when a drawing needs them. */
const DATA = { cMapUrl: "/cmaps/", standardFontDataUrl: "/standard_fonts/", wasmUrl: "/wasm/", iccUrl: "/iccs/" };

/** Shows the first page of a drawing, as large as the window allows. */
export function FirstPage({ drawing }: { drawing: Promise<Drawing> }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const [problem, setProblem] = useState("");
  useEffect(() => {
    drawing
      .then((opened) => drawFirstPage(opened, canvas.current!))
      .catch((error) => setProblem(String(error.message)));
  }, [drawing]);
  return (
    <main style={{ position: "fixed", inset: 0, display: "grid", placeItems: "center", background: "#d3dae4" }}>
      <canvas ref={canvas} data-testid="page" />
      {problem && <p role="alert">{problem}</p>}
    </main>
  );
}

async function drawFirstPage({ bytes }: Drawing, canvas: HTMLCanvasElement): Promise<void> {
  const document = await getDocument({ data: bytes, ...DATA }).promise;
  const page = await document.getPage(1);
  const { width, height } = page.getViewport({ scale: 1 });
  const scale = Math.min(innerWidth / width, innerHeight / height) * 0.96;
  const viewport = page.getViewport({ scale: scale * devicePixelRatio });
  canvas.width = Math.round(viewport.width);
  canvas.height = Math.round(viewport.height);
  canvas.style.width = `${canvas.width / devicePixelRatio}px`;
  await page.render({ canvas, viewport }).promise;
  canvas.dataset.drawn = "true";
}
