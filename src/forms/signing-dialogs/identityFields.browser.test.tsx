/*
 * Mounts the identity fields alone in a real browser, each test with its own root and a draft
 * built from NO_IDENTITY. The parent's part is played by mock callbacks, so a test sees which
 * changes the fields ask for, while the draft itself stays as given.
 */
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { IdentityFields } from "./IdentityFields";
import { NO_IDENTITY } from "./identity";

test("Enter in the password of an ID that is being added signs nothing", async () => {
  // Prevents the default so that a submit, if one came, would be counted and not reload the page.
  const sign = vi.fn((event: React.FormEvent) => event.preventDefault());
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  // The hidden submit input matters: it makes Enter in a text field submit the form, as in the
  // signing dialog.
  root.render(
    <form onSubmit={sign}>
      <IdentityFields draft={{ ...NO_IDENTITY, source: "stored" }} onChange={vi.fn()} onError={vi.fn()} />
      <input type="submit" hidden />
    </form>,
  );
  await page.getByRole("button", { name: "Add an ID" }).click();
  await userEvent.type(page.getByLabelText("ID password"), "secret{Enter}");
  expect(sign).not.toHaveBeenCalled();
  root.unmount();
});

test("who is about to sign with an expired certificate is told so", async () => {
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  // Months count from 0, so 5 is June and the text below reads 2020-06-01.
  const notAfter = Date.UTC(2020, 5, 1);
  const summary = { subject: "Ada", name: "Ada", issuer: "Ada", notAfter, selfSigned: true, test: false };
  root.render(<IdentityFields draft={{ ...NO_IDENTITY, summary }} onChange={vi.fn()} onError={vi.fn()} />);
  await expect.element(page.getByText("Signs as Ada, but this certificate expired on 2020-06-01")).toBeVisible();
  root.unmount();
});

test("the chosen certificate of the computer's store stays chosen when the dialog comes back", async () => {
  const listCertificates = async () =>
    ["first", "second"].map((thumbprint) => ({ thumbprint, name: thumbprint, issuer: "", notAfter: 0 }));
  vi.stubGlobal("quorvelDesktop", { signPdf: vi.fn(), listCertificates });
  const change = vi.fn();
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  // The second of two, so that falling back to the first one would show.
  const draft = { ...NO_IDENTITY, source: "store", thumbprint: "second" } as const;
  root.render(<IdentityFields draft={draft} onChange={change} onError={vi.fn()} />);
  // The certificates arrive asynchronously, so the call is waited for.
  await vi.waitFor(() => expect(change).toHaveBeenCalledWith({ thumbprint: "second" }));
  root.unmount();
  vi.unstubAllGlobals();
});
