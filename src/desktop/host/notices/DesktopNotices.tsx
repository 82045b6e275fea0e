import "./notices.css";
import { keptText } from "@app/model/keptSetting";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { endTextEdit } from "@app/state/textEditing";
import { Button } from "@app/widgets/button/Button";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import type { UpdateStatus } from "@quorvel/core/bridge/shell";
import { useEffect, useState } from "react";
import { reportState } from "../opening/stateReports";

/** The version that the person put off. */
const keptLater = keptText("quorvel-markup.update-later", (text) => text);
const keptAnswer = keptText("quorvel-markup.default-pdf-asked", (text) => text);

interface ShellProps {
  readonly desktop: QuorvelDesktop;
}

/** It is made once and stays as long as the page. */
export function DesktopNotices({ desktop }: ShellProps) {
  return (
    <div className="desktop-notices">
      <UpdateNotice desktop={desktop} />
      <DefaultPdfNotice desktop={desktop} />
    </div>
  );
}

function UpdateNotice({ desktop }: ShellProps) {
  const [status, setStatus] = useState<UpdateStatus>({ kind: "idle" });
  const [later, setLater] = useState(keptLater.get);
  const [isRestarting, setRestarting] = useState(false);
  useEffect(() => {
    desktop.onUpdate((told) => {
      setStatus(told);
      setRestarting(false); // the shell tells it again when it can't restart yet
    });
  }, [desktop]);
  const notice = updateNoticeText(status);
  const key = versionKey(status);
  if (!notice || key === later) return null;
  const restart = () => {
    // What is half typed or drawn is unsaved, too: once the shell knows, it refuses.
    endTextEdit();
    callEngine("Finishing the shape", (adapter) => adapter.finishHalfDrawn());
    reportState(desktop);
    setRestarting(true);
    desktop.restartToUpdate();
  };
  const putOff = () => {
    setLater(key);
    keptLater.set(key);
  };
  return (
    <div role="status" aria-label="Update" className="pop update-notice">
      <p>{notice.text}</p>
      {notice.offersRestart && (
        <Button disabled={isRestarting} onClick={restart}>
          Restart now
        </Button>
      )}
      <Button onClick={putOff}>Later</Button>
    </div>
  );
}

/** Asks once, until the person has answered either way. */
function DefaultPdfNotice({ desktop }: ShellProps) {
  const [isAsked, setAsked] = useState(false);
  useEffect(() => {
    if (keptAnswer.get() !== null) return;
    desktop.isDefaultPdfApp().then(
      ({ supported, isDefault }) => setAsked(supported && !isDefault),
      () => {}, // it is asked at the next start
    );
  }, [desktop]);
  if (!isAsked) return null;
  const answer = (text: "make" | "later") => {
    keptAnswer.set(text);
    setAsked(false);
  };
  const make = () => {
    answer("make");
    desktop.makeDefaultPdfApp().catch(() => {}); // the system's own settings tell how it went
  };
  return (
    <div role="status" aria-label="Default PDF program" className="pop default-pdf-notice">
      <p>Open PDFs with Quorvel PDF?</p>
      <Button onClick={make}>Make default</Button>
      <Button onClick={() => answer("later")}>Not now</Button>
    </div>
  );
}

interface UpdateText {
  readonly text: string;
  /** Not while something is unsaved. */
  readonly offersRestart: boolean;
}

/** Null while there is nothing to install. */
export function updateNoticeText(status: UpdateStatus): UpdateText | null {
  if (status.kind !== "ready") return null;
  const name = status.version ? `Quorvel PDF ${status.version}` : "A new version of Quorvel PDF";
  const what = status.canRestart
    ? "Restart to install."
    : "Save your drawings to restart and install. It also installs when you close the app.";
  return { text: `Update ready: ${name}. ${what}`, offersRestart: status.canRestart };
}

/** What "Later" remembers, so that the next version is told of again. */
export function versionKey(status: UpdateStatus): string {
  return status.kind === "ready" ? status.version || "new" : "";
}
