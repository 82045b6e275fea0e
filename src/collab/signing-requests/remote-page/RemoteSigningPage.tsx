/*
 * Loads the drawing behind a signer's link and shows it next to the panel for signing. The page
 * goes from a loading text to the sheets, or to a single closing text, which is set by a failed
 * load or by the panel through onEnd and then replaces everything else. The effect that loads the
 * PDF also owns it and destroys it when the link changes or the page goes away; the components
 * below only borrow it.
 */
import "./remoteSigning.css";
import { Button } from "@app/widgets/button/Button";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { useEffect, useRef, useState } from "react";
import { sessionServerOfSite } from "../../siteServer";
import { fetchLinkedPdf, type LinkedDrawing, openLink, type SignerLink } from "../client/signerLink";
import { LinkedSheets } from "./LinkedSheets";
import { SignPanel } from "./SignPanel";

interface RemoteSigningPageProps {
  readonly token: string;
  /** That of the settings or the site, unless told otherwise. */
  readonly server?: string;
}

interface Opened {
  readonly link: SignerLink;
  readonly drawing: LinkedDrawing;
  readonly pdf: PdfDocument;
}

const NOT_OPENED = "This link could not be opened";

/** What somebody sees who was sent a link to sign a drawing. It stands alone on the page. */
export function RemoteSigningPage({ token, server }: RemoteSigningPageProps) {
  const [opened, setOpened] = useState<Opened | null>(null);
  const [end, setEnd] = useState<string | null>(null);
  useEffect(() => {
    const loading = new AbortController();
    const { signal } = loading;
    // Kept outside load so that both the failure path and the cleanup can reach it.
    let pdf: PdfDocument | null = null;
    const load = async () => {
      const link = { server: server ?? (await sessionServerOfSite(signal)), token };
      // Comes before the download, so a link that is turned down ends here without fetching the
      // PDF.
      const drawing = await openLink(link, signal);
      const bytes = await fetchLinkedPdf(link, signal);
      // Whatever the PDF library reports is replaced by a plain text, with the original kept as
      // the cause.
      pdf = await openPdf(bytes, signal).catch((cause: unknown) => {
        throw new Error(NOT_OPENED, { cause });
      });
      // If the page went away while the PDF was opening, the cleanup ran when pdf was still null.
      // Throwing here leads to the catch below, which destroys the document.
      signal.throwIfAborted();
      setOpened({ link, drawing, pdf });
    };
    load().catch((error: unknown) => {
      void pdf?.destroy();
      // A load that was aborted isn't a failure to show, as its page or link is gone.
      if (!signal.aborted) setEnd((error instanceof Error && error.message) || NOT_OPENED);
    });
    return () => {
      loading.abort();
      void pdf?.destroy();
    };
  }, [server, token]);

  if (end) {
    return (
      <main className="remote-signing ended">
        <p role="status">{end}</p>
      </main>
    );
  }
  if (!opened) {
    return (
      <main className="remote-signing ended">
        <p role="status">Opening the drawing...</p>
      </main>
    );
  }
  return <Signing {...opened} onEnd={setEnd} />;
}

async function openPdf(bytes: Uint8Array, signal: AbortSignal): Promise<PdfDocument> {
  // Both modules are loaded side by side, and only once there are bytes to open.
  const [{ cmapBaseUrl, openPdfWithRenderer }, { RENDERER_WORKER_SCRIPT }] = await Promise.all([
    import("@quorvel/viewer/document/opening"),
    import("@quorvel/viewer/document/renderer/loadRenderer"),
  ]);
  return openPdfWithRenderer(bytes, { cMapUrl: cmapBaseUrl(), rendererSrc: RENDERER_WORKER_SCRIPT, signal });
}

/** A field that lies further away, in heights of the window, is shown at once. */
const FAR = 3;

function Signing({ link, drawing, pdf, onEnd }: Opened & { readonly onEnd: (text: string) => void }) {
  const { title, from, name, position, of } = drawing;
  const field = useRef<HTMLDivElement>(null);
  // The ref is empty when no sheet shows the box, which is when there is no field or its page lies
  // past the last one. The button is disabled in just those cases.
  const goToField = () => {
    // Measured from the top of the window to the top of the box. In a window 800 high, anything
    // beyond 2400 pixels is jumped to, and a nearer box is scrolled to smoothly.
    const distance = Math.abs(field.current?.getBoundingClientRect().top ?? 0);
    const behavior = distance > FAR * innerHeight ? "instant" : "smooth";
    field.current?.scrollIntoView({ block: "center", behavior });
  };
  return (
    <main className="remote-signing">
      <header>
        <div>
          <h1>{title}</h1>
          <p>{`${from} asks ${name} to sign${of > 1 ? ` (${position} of ${of})` : ""}`}</p>
        </div>
        <Button icon="down" disabled={!drawing.field || drawing.field.page >= pdf.pageCount} onClick={goToField}>
          Next field
        </Button>
      </header>
      <div className="columns">
        <LinkedSheets pdf={pdf} field={drawing.field} fieldRef={field} />
        <SignPanel link={link} name={name} onEnd={onEnd} />
      </div>
    </main>
  );
}
