/*
 * Shows a PDF as a column of sheets fitted to the window, with a box where the person is to sign.
 * The column's width is kept in one place and handed down, and each sheet works out its zoom and
 * height from the page geometry, so the column has its full length before any page is drawn. A
 * canvas is filled when its sheet comes near the visible part and emptied when it moves away; the
 * first sheet and the one with the field stay drawn.
 */
import type { PageGeometry } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { makePageView, pageToViewMatrix, viewSize } from "@quorvel/core/geometry/page";
import { rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { type RefObject, useEffect, useRef, useState } from "react";
import type { SignaturePlace } from "../client/signingRequests";

/** In pixels. */
const WIDE_WINDOW = 900;
const PANEL = 396;
const EDGES = 32;
const NARROWEST = 280;
const WIDEST = 1100;
/**
 * How far above and below the visible part a sheet already counts as near, so that it can be drawn
 * before it scrolls into view.
 */
const AHEAD = 1200;
/** That of the words in the field, in their own size. */
const TEXT_WIDTH = 12.5;

/**
 * A window of 1280 leaves 1280 - 32 - 396 = 852. At 899 the panel takes no width, which leaves
 * 867, and a window of 300 is held at 280.
 */
const widthNow = () => clamp(innerWidth - EDGES - (innerWidth >= WIDE_WINDOW ? PANEL : 0), NARROWEST, WIDEST);

interface LinkedSheetsProps {
  readonly pdf: PdfDocument;
  readonly field: SignaturePlace | null;
  readonly fieldRef: RefObject<HTMLDivElement | null>;
}

/** All sheets under each other, with the place where the person is to sign. */
export function LinkedSheets({ pdf, field, fieldRef }: LinkedSheetsProps) {
  const [width, setWidth] = useState(widthNow);
  useEffect(() => {
    const follow = () => setWidth(widthNow());
    window.addEventListener("resize", follow);
    return () => window.removeEventListener("resize", follow);
  }, []);
  return (
    <div className="sheets" style={{ width }}>
      {Array.from({ length: pdf.pageCount }, (_, page) => (
        <Sheet
          // biome-ignore lint/suspicious/noArrayIndexKey: the sheets of a drawing stay in their order
          key={page}
          pdf={pdf}
          page={page}
          width={width}
          field={field?.page === page ? field : null}
          fieldRef={fieldRef}
        />
      ))}
    </div>
  );
}

interface SheetProps extends LinkedSheetsProps {
  readonly page: number;
  readonly width: number;
}

function Sheet({ pdf, page, width, field, fieldRef }: SheetProps) {
  const sheet = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const isNear = useIsNear(sheet);
  const isDrawn = isNear || page === 0 || field !== null;
  const geometry = pdf.geometry(page);
  const view = viewOf(geometry, width);
  // If the geometry gives no usable height, the sheet takes the proportions of upright A4: a width
  // of 852 gives 1205.
  const height = Math.round(viewSize(view).height) || Math.round(width * Math.SQRT2);

  useEffect(() => {
    const target = canvas.current;
    if (!isDrawn || !target) return;
    const drawing = new AbortController();
    const { zoom, rotation } = viewOf(pdf.geometry(page), width);
    const request = { page, zoom, rotation, region: null, devicePixelRatio, role: "page" } as const;
    // Whoever signs has to see the markups, too.
    pdf.render({ ...request, includeAnnotations: true }, drawing.signal).then(
      ({ pixels, width: pixelWidth, height: pixelHeight }) => {
        // A picture that arrives after the cleanup is for an old width or a sheet that has moved
        // away, and must not overwrite a newer one.
        if (drawing.signal.aborted) return;
        target.width = pixelWidth;
        target.height = pixelHeight;
        const context = target.getContext("2d");
        // ImageData isn't something drawImage accepts, so the two kinds of result need different
        // calls.
        if (pixels instanceof ImageData) context?.putImageData(pixels, 0, 0);
        else context?.drawImage(pixels, 0, 0);
      },
      () => {}, // it stays blank
    );
    return () => {
      drawing.abort();
      target.width = 0; // gives its memory back
    };
  }, [pdf, page, width, isDrawn]);

  const box = field && transformRect(pageToViewMatrix(view), field.rect);
  // The tightest of three limits, so the words fit the box. A box of 100 by 30 gives 100 / 12.5 =
  // 8, 30 / 1.4 = 21.4 and the cap of 13, so the size is 8.
  const fontSize = box ? Math.min(rectWidth(box) / TEXT_WIDTH, rectHeight(box) / 1.4, 13) : 0;
  return (
    <div ref={sheet} className="sheet" role="img" aria-label={`Page ${page + 1}`} style={{ height }}>
      <canvas ref={canvas} />
      {box && (
        <div
          ref={fieldRef}
          className="field-box"
          style={{ left: box.x1, top: box.y1, width: rectWidth(box), height: rectHeight(box), fontSize }}
        >
          Your signature goes here
        </div>
      )}
    </div>
  );
}

/**
 * Measures the page at zoom 1 first: one that is 600 wide there gets a zoom of 1.5 for a width of
 * 900.
 */
function viewOf(geometry: PageGeometry, width: number) {
  return makePageView(geometry, { zoom: width / viewSize(makePageView(geometry, { zoom: 1 })).width });
}

/** True all the time where the browser can't tell. */
function useIsNear(element: RefObject<HTMLElement | null>): boolean {
  const canTell = typeof IntersectionObserver === "function";
  const [isNear, setIsNear] = useState(!canTell);
  useEffect(() => {
    const target = element.current;
    if (!canTell || !target) return;
    // The margin is applied to this element's box. Where no such ancestor exists, closest gives
    // null and the observer takes the viewport.
    const root = target.closest(".remote-signing");
    const observer = new IntersectionObserver(([entry]) => setIsNear(entry!.isIntersecting), {
      root,
      rootMargin: `${AHEAD}px 0px`,
    });
    observer.observe(target);
    return () => observer.disconnect();
  }, [element, canTell]);
  return isNear;
}
