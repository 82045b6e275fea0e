import { latin1Bytes, latin1Text } from "./syntax/text";

/** Writes a small PDF piece by piece, well formed or not. Texts are Latin-1, one byte a character. */
export class TestFile {
  text = "%PDF-1.7\n";
  /** Where each object's last body starts. */
  readonly offsets = new Map<number, number>();

  write(text: string): this {
    this.text += text;
    return this;
  }

  object(num: number, body: string, gen = 0): this {
    this.offsets.set(num, this.text.length);
    return this.write(`${num} ${gen} obj\n${body}\nendobj\n`);
  }

  stream(num: number, dict: string, data: string | Uint8Array): this {
    const text = typeof data === "string" ? data : latin1Text(data);
    return this.object(num, `<< /Length ${text.length} ${dict} >>\nstream\n${text}\nendstream`);
  }

  objectStream(num: number, members: Readonly<Record<number, string>>): this {
    let header = "";
    let data = "";
    for (const [member, body] of Object.entries(members)) {
      header += `${member} ${data.length} `;
      data += `${body} `;
    }
    const count = Object.keys(members).length;
    return this.stream(num, `/Type /ObjStm /N ${count} /First ${header.length}`, header + data);
  }

  /** A table of the objects given (those marked free get an "f"), its trailer and the end of the file. */
  table(used: readonly number[], trailer: string, free: readonly number[] = []): this {
    const start = this.text.length;
    this.write("xref\n0 1\n0000000000 65535 f \n");
    for (const num of used) this.write(`${num} 1\n${String(this.offsets.get(num)).padStart(10, "0")} 00000 n \n`);
    for (const num of free) this.write(`${num} 1\n0000000000 00001 f \n`);
    return this.write(`trailer\n<< ${trailer} >>\n`).end(start);
  }

  /** A cross-reference stream with rows of a type, a number of four bytes and a number of one byte. */
  crossReferences(num: number, rows: readonly (readonly [number, number, number, number])[], dict: string): this {
    const index = rows.map(([member]) => `${member} 1`).join(" ");
    const data = rows.flatMap(([, type, second, third]) => [type, ...bigEndian(second), third]);
    return this.stream(num, `/Type /XRef /W [1 4 1] /Index [${index}] ${dict}`, Uint8Array.from(data));
  }

  end(startxref: number): this {
    return this.write(`startxref\n${startxref}\n%%EOF\n`);
  }

  bytes(): Uint8Array {
    return latin1Bytes(this.text);
  }
}

function bigEndian(number: number): number[] {
  return [number >>> 24, (number >>> 16) & 255, (number >>> 8) & 255, number & 255];
}

/** A sheet with the layers "Walls" (object 20) and "Doors" (21). `page` goes on with its page, and `add` gives it more objects. */
export function layeredPlan(page: string, add: (file: TestFile) => void): Uint8Array {
  const file = new TestFile();
  const layers = "<< /OCGs [20 0 R 21 0 R] /D << /Order [20 0 R 21 0 R] >> >>";
  file.object(1, `<< /Type /Catalog /Pages 2 0 R /OCProperties ${layers} >>`);
  file.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 400 300] >>");
  file.object(3, `<< /Type /Page /Parent 2 0 R ${page} >>`);
  add(file);
  file.object(20, "<< /Type /OCG /Name (Walls) >>");
  file.object(21, "<< /Type /OCG /Name (Doors) >>");
  return file.table([...file.offsets.keys()], "/Size 22 /Root 1 0 R").bytes();
}
