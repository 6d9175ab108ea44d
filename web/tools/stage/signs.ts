import { CanvasTexture, SRGBColorSpace } from "three";

/** The picture of a sign, 5 times as wide as high, in px. */
const [width, height] = [500, 100];
const size = 64;

/** A dark text on white, for the faces of a flat box. A long one gets narrower letters. */
export function signTexture(text: string): CanvasTexture {
  const canvas = document.createElement("canvas");
  Object.assign(canvas, { width, height });
  const pen = canvas.getContext("2d");
  if (pen) {
    pen.fillStyle = "#fff";
    pen.fillRect(0, 0, width, height);
    pen.fillStyle = "#13272f";
    pen.font = `600 ${size}px ${getComputedStyle(document.body).fontFamily}`;
    pen.textAlign = "center";
    pen.textBaseline = "middle";
    pen.fillText(text, width / 2, height / 2, width - 20);
  }
  const texture = new CanvasTexture(canvas);
  texture.colorSpace = SRGBColorSpace;
  return texture;
}
