import { openInFrame } from "./frame";
import { openInPlainViewer } from "./plainViewer";
import { medianOf, type Result } from "./timing";

const ROUNDS = 5;

/** An ordinary sheet from the command to its sharp picture, by turns with the plain viewer. */
export async function run(): Promise<Result> {
  const bytes = new Uint8Array(await (await fetch("/samples/sample-plan.pdf")).arrayBuffer());
  const ours: number[] = [];
  const reference: number[] = [];
  for (let round = 0; round <= ROUNDS; round++) {
    const plain = await openInPlainViewer(bytes);
    await plain.close();
    const { time, close } = await openInFrame(bytes, `plan ${round}.pdf`);
    await close();
    if (round === 0) continue; // the first ones still load their code
    reference.push(plain.time);
    ours.push(time);
  }
  return { name: "Open the sample plan, sharp", ours: medianOf(ours), reference: medianOf(reference) };
}
