/*
 * Runs the accessibility check when the dialog opens and lists each rule with its result. The same
 * rows steer the footer: the rule "tagged" decides whether it offers to tag the document or to go
 * on to the reading order. Tagging that succeeds closes the dialog.
 */
import { openTagDialog, tagDialog } from "@app/commands/document-tools/commands/toolDialogs";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Icon } from "@app/widgets/Icon";
import { Empty, Notice } from "@app/widgets/notices";
import { autoTagDocument, runAccessibilityCheck } from "./taggingCommands";
import { useLoaded } from "./useLoaded";

/**
 * Keyed by the status of a row, which also serves as the class of its list item. The label is what
 * a screen reader says for the icon.
 */
const STATUSES = {
  pass: { icon: "check", label: "Passed" },
  fail: { icon: "close", label: "Failed" },
  manual: { icon: "info", label: "Check by hand" },
} as const;

const close = () => openTagDialog(null);

/** Whether the drawing serves people who have it read out to them. */
export function AccessibilityDialog() {
  const { value: rows, problem, isLoading } = useLoaded(runAccessibilityCheck);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  // Rows to check by hand don't count: one failed and two manual rows read "1 failed", and manual
  // rows alone read "No failures".
  const failures = rows?.filter(({ status }) => status === "fail").length ?? 0;
  // Undefined until the rows are there, so neither footer button shows while the check runs.
  const isTagged = rows?.some(({ id, status }) => id === "tagged" && status === "pass");
  const tag = async () => {
    // Taken before the wait, while this dialog is the one that is open. It is called only if
    // tagging reports success; otherwise the dialog stays.
    const closeThis = tagDialog.closerOfThis();
    if (await autoTagDocument()) closeThis();
  };
  return (
    <DialogShell
      title="Accessibility check"
      onClose={close}
      isReading={isLoading}
      footer={
        <>
          <span className="fill" />
          {rows && !isTagged && (
            <Button busy={isBusy} onClick={() => void tag()}>
              Auto tag
            </Button>
          )}
          {isTagged && <Button onClick={() => openTagDialog("order")}>Reading order</Button>}
          <Button kind="primary" onClick={close}>
            Close
          </Button>
        </>
      }
    >
      <div className="accessibility-check">
        {problem && <Notice tone="warn" text={problem} />}
        {isLoading && <Empty text="Checking..." />}
        {rows && (
          <>
            <p role="status">{failures > 0 ? `${failures} failed` : "No failures"}</p>
            <ul aria-label="Rules">
              {rows.map(({ id, label, status, detail }) => (
                <li key={id} className={status} title={detail}>
                  <span role="img" aria-label={STATUSES[status].label}>
                    <Icon name={STATUSES[status].icon} />
                  </span>
                  <span>
                    {label}
                    <span className="quiet">{detail}</span>
                  </span>
                </li>
              ))}
            </ul>
          </>
        )}
      </div>
    </DialogShell>
  );
}
