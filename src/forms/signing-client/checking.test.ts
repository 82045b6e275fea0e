/*
 * Hands the checking module a protected drawing through a fake adapter and looks at the file that
 * would go to the worker. Two files protected alike differ in the name of their stamped record, so
 * that name tells which one was read. The drawing is checked first without edits, then with some.
 */
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import type { SignedBytes, SignedUpdate } from "@app/state/engine-access/operations/saving";
import { readDrawn } from "@quorvel/forms/digital/test-files/checkAsDrawn";
import { CONTRACT, contract } from "@quorvel/forms/digital/test-files/signedFiles";
import { decryptWithPassword } from "@quorvel/pdf/security/document-security/unlocking";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { expect, test, vi } from "vitest";
import { ensureChecked, recheck } from "./checking";
import { type FileToCheck, lookAtSignatures } from "./lookAtSignatures";

/**
 * Made in `vi.hoisted` because `vi.mock` runs before ordinary constants of the module exist.
 */
const checked = vi.hoisted(() => vi.fn(async (_: FileToCheck) => ({})));
vi.mock("./checkInWorker", () => ({ checkFile: checked }));

test("a protected drawing is checked as it is now, not as it was opened", async () => {
  const protectedPlan = (name: string) => {
    const catalogue = CONTRACT[1]!.replace(">>", `/QuorvelStamped [<< /T (owner) /Name (${name}) >>] >>`);
    return protectWithPasswords(contract({ 1: catalogue }).bytes(), { permissionsPassword: "a" });
  };
  const [stored, edited] = [protectedPlan("Ada"), protectedPlan("Ben")];
  const opened = decryptWithPassword(edited);
  if (opened.status !== "unlocked") expect.fail(opened.status);
  const { bytes: plain, lock } = opened;
  // The fake adapter reads this at each call; while it is null, the stored bytes go out with their
  // plain copy.
  let update: SignedUpdate | null = null;
  setCurrentAdapter(
    fakeAdapter({
      protection: () => lock,
      signedBytes: () => ({ bytes: stored, plain, update: async () => edited }) as Partial<SignedBytes> as SignedBytes,
      signedUpdate: async () => update,
    }),
  );
  const drawing = makeDrawing({ name: "plan.pdf", bytes: plain, pageIds: newPageIds(1) });
  await inTurn((turn) => setFrontDrawing(drawing, turn));
  await ensureChecked();
  expect(checked.mock.lastCall![0]).toMatchObject({ bytes: stored, plain });

  update = { bytes: plain, breaks: [], unsealed: [] };
  // Drawing and bytes are the same objects as before, so without this the finished check would
  // still count as current.
  recheck();
  await ensureChecked();
  const file = checked.mock.lastCall![0];
  expect(file.bytes).toBe(edited);
  // No plain copy came along this time, so the name is found only by unlocking the new bytes.
  expect((await lookAtSignatures(file, readDrawn)).stamped).toMatchObject([{ name: "Ben" }]);
});
