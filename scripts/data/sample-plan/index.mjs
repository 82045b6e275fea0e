/*
 * Opens four weights of the typeface, has three sheets drawn with them and passes the sheets,
 * faces and layer names on to be written as one document.
 */
import { writeDocument } from "./drawing/document.mjs";
import { openFace } from "./drawing/faces.mjs";
import { planSheet } from "./plan/planSheet.mjs";
import { sectionSheet } from "./section/sectionSheet.mjs";
import { siteSheet } from "./site/siteSheet.mjs";

export async function drawSheets() {
  const faces = {
    light: await openFace("300Light", "QVPLAN"),
    regular: await openFace("400Regular", "QVPLAN"),
    medium: await openFace("500Medium", "QVPLAN"),
    semibold: await openFace("600SemiBold", "QVPLAN"),
  };
  const sheets = [planSheet, sectionSheet, siteSheet].map((draw) => draw(faces));
  // A layer used on several sheets is listed once, at the place where it first turns up.
  const layers = [...new Set(sheets.flatMap(({ canvas }) => [...canvas.layers]))];
  return writeDocument({
    title: "Ferry Lane Library",
    author: "Orme Lindholt Architects",
    faces,
    layers,
    sheets,
  });
}
