/*
 * Shows a form while the viewer store holds a `linkDialog` request, and turns what is typed into a
 * link target. The typed text stays in local state until it is submitted. Then it is checked, made
 * into a target, and either added to the selection or given to the link that the request names.
 * Setting `linkDialog` to null is what takes the form away, so cancelling and success both end in
 * `close`.
 */
import "./popups.css";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import type { LinkDialogState } from "@app/state/viewer-store/viewerState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Field } from "@app/widgets/field/Field";
import { Form } from "@app/widgets/field/Form";
import { Tabs } from "@app/widgets/Tabs";
import { checkLinkAddress } from "@quorvel/core/links/linkAddress";
import type { LinkTarget } from "@quorvel/core/links/linkRecord";
import { useId, useState } from "react";
import { addLinkFromSelection, setLinkTarget } from "../links/linkMarkups";
import { parsePageTarget } from "./parsePageTarget";

const TABS = [
  { id: "url", label: "Web address" },
  { id: "page", label: "Page" },
] as const;

const close = () => viewerStore.set({ linkDialog: null });

/** Adds a link to an address or a page, or leads one elsewhere. */
export function LinkDialog() {
  const asked = useViewerStore(({ linkDialog }) => linkDialog);
  return asked && <OpenLinkDialog asked={asked} />;
}

function OpenLinkDialog({ asked }: { readonly asked: LinkDialogState }) {
  const pages = useAppStore(({ doc }) => doc.pages);
  const [link, setLink] = useState({ asked, tab: asked.tab, uri: asked.uri, page: asked.page });
  const [error, setError] = useState<string | null>(null);
  const formId = useId();
  const isEdit = asked.mode === "edit";
  // A new request can arrive while the dialog is open, so the fields are refilled during
  // rendering, before the old text is painted. Requests are compared by identity: an equal but new
  // object also starts afresh.
  if (link.asked !== asked) {
    setLink({ asked, tab: asked.tab, uri: asked.uri, page: asked.page });
    setError(null);
  }
  // Each edit, a change of tab included, drops the error, since it spoke of the text as last
  // submitted. The address and the page are kept side by side, so going to the other tab and back
  // loses neither.
  const change = (changed: Partial<typeof link>) => {
    setLink({ ...link, ...changed });
    setError(null);
  };

  const submit = () => {
    const labels = pages.map(({ label }) => label);
    const read = link.tab === "url" ? checkLinkAddress(link.uri) : parsePageTarget(link.page, pages.length, labels);
    if (!read.ok) {
      setError(read.reason);
      return;
    }
    const target: LinkTarget =
      "uri" in read ? { kind: "uri", uri: read.uri } : { kind: "page", page: read.page, at: null };
    // The link may lead to a place on the page, which its text doesn't tell.
    const isUnchanged = isEdit && link.tab === asked.tab && link.uri === asked.uri && link.page === asked.page;
    // An unchanged edit closes without writing, because the target built above has `at: null` and
    // would wipe the place on the page. When `putLink` gives false, the dialog stays open with
    // what was typed.
    if (isUnchanged || putLink(asked, target)) close();
    else setError("Select some text or a markup first");
  };

  const isAddress = link.tab === "url";
  return (
    <DialogShell
      title={isEdit ? "Edit link" : "Add link"}
      onClose={close}
      footer={
        <>
          <Button onClick={close}>Cancel</Button>
          <button type="submit" form={formId} className="btn primary">
            {isEdit ? "Save" : "Add link"}
          </button>
        </>
      }
    >
      <Tabs label="Link to" tabs={TABS} chosen={link.tab} onChoose={(tab) => change({ tab })} />
      <Form id={formId} noValidate onSubmit={submit}>
        <Field key={link.tab} label={isAddress ? "Web address" : "Go to page"} error={error}>
          <input
            ref={focusWhenShown}
            className="input"
            autoComplete="off"
            spellCheck={false}
            inputMode={isAddress ? "url" : undefined}
            placeholder={isAddress ? "https://example.com" : `1 to ${pages.length}`}
            value={isAddress ? link.uri : link.page}
            onChange={({ target: { value } }) => change(isAddress ? { uri: value } : { page: value })}
          />
        </Field>
      </Form>
    </DialogShell>
  );
}

/**
 * It stands outside the component so that the ref keeps its identity and React doesn't call it at
 * every render, which would pull the focus back with each letter. The field's `key` is the tab, so
 * a change of tab mounts a new input and focuses that.
 */
function focusWhenShown(field: HTMLInputElement | null): void {
  field?.focus();
}

/** False when there is nothing to link. */
function putLink({ mode, linkId }: LinkDialogState, target: LinkTarget): boolean {
  if (mode !== "edit") return addLinkFromSelection(target, mode);
  if (linkId === null) return false;
  setLinkTarget(linkId, target);
  return true;
}
