/*
 * Tells in the settings whether PDF files open with this application, and offers to change it. The
 * status is asked for when the row appears and again whenever the window gets the focus. The
 * answer to the button is kept beside it, and `defaultPdfStatusText` makes the sentence out of
 * both.
 */
import { Button } from "@app/widgets/button/Button";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import type { DefaultPdfChange, DefaultPdfStatus } from "@quorvel/core/bridge/shell";
import { useEffect, useState } from "react";

type Shell = Pick<QuorvelDesktop, "isDefaultPdfApp" | "makeDefaultPdfApp">;

/** Whether PDF files open with this application, where the desktop can tell. */
export function DefaultPdfRow() {
  // Either call may be absent, and the row needs both. The cast below holds because both have just
  // been checked.
  const shell: Partial<Shell> | undefined = window.quorvelDesktop;
  return shell?.isDefaultPdfApp && shell.makeDefaultPdfApp ? <DefaultPdf shell={shell as Shell} /> : null;
}

function DefaultPdf({ shell }: { readonly shell: Shell }) {
  const [status, setStatus] = useState<DefaultPdfStatus | null>(null);
  const [answer, setAnswer] = useState<DefaultPdfChange | null>(null);
  useEffect(() => {
    // A reply that comes after the row has gone is dropped.
    let isThere = true;
    const ask = () => {
      shell.isDefaultPdfApp().then(
        (next) => isThere && setStatus(next),
        () => {}, // the last answer stays
      );
    };
    ask();
    // People come back from the system's own settings.
    window.addEventListener("focus", ask);
    return () => {
      isThere = false;
      window.removeEventListener("focus", ask);
    };
  }, [shell]);
  // Stands after the hooks, which have to run in every render. Before the first answer `status` is
  // null, so the row shows "Checking..." meanwhile.
  if (status?.supported === false) return null;

  const make = () => {
    shell.makeDefaultPdfApp().then(
      (change) => {
        setAnswer(change);
        // Without a known status there is nothing to correct, and it stays null.
        setStatus((known) => known && { ...known, isDefault: change.isDefault });
      },
      () => {}, // nothing has changed
    );
  };
  const { text, offersChange } = defaultPdfStatusText(status, answer);
  return (
    <fieldset>
      <legend>Default PDF program</legend>
      <div className="default-pdf">
        <span role="status">{text}</span>
        {offersChange && <Button onClick={make}>Make default</Button>}
      </div>
    </fieldset>
  );
}

/** What is said of the default program, and whether making it this one is offered. */
export function defaultPdfStatusText(
  status: Pick<DefaultPdfStatus, "isDefault"> | null,
  answer: Pick<DefaultPdfChange, "ok" | "how"> | null,
): { readonly text: string; readonly offersChange: boolean } {
  if (!status) return { text: "Checking...", offersChange: false };
  // Being the default outweighs an earlier answer, so the hint about Default apps goes once a new
  // status says so.
  if (status.isDefault) return { text: "Quorvel PDF is your default PDF program.", offersChange: false };
  // Both parts count: "settings" with `ok` false still gives the plain sentence. The button stays
  // on offer either way.
  const isInSettings = answer?.ok === true && answer.how === "settings";
  const text = isInSettings
    ? "Windows has opened Default apps. Choose Quorvel PDF for .pdf there."
    : "Another program opens PDF files by default.";
  return { text, offersChange: true };
}
