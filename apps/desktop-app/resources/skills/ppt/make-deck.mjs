// Makes a PowerPoint file from a description: node make-deck.mjs deck.json
import { readFileSync } from 'node:fs';
import PptxGenJS from 'pptxgenjs';

const deck = JSON.parse(readFileSync(process.argv[2] ?? 'deck.json', 'utf8'));
const { file = 'deck.pptx', title, subtitle = '', accent = '1F6FEB', slides = [], sources = [] } = deck;

const INK = '1A1C1F';
const MUTED = '596070';
const FONT = '맑은 고딕';

const pptx = new PptxGenJS();
pptx.layout = 'LAYOUT_WIDE'; // 13.33 x 7.5 inches
pptx.title = title;
pptx.theme = { headFontFace: FONT, bodyFontFace: FONT };

const cover = pptx.addSlide();
cover.background = { color: accent };
cover.addText(title, {
  x: 0.9,
  y: 2.4,
  w: 11.5,
  h: 1.6,
  fontSize: 48,
  bold: true,
  color: 'FFFFFF',
  fontFace: FONT,
});
cover.addText(subtitle, { x: 0.9, y: 4.1, w: 11.5, h: 0.7, fontSize: 22, color: 'FFFFFF', fontFace: FONT });

for (const [index, { title: claim, points = [], image, notes }] of slides.entries()) {
  const slide = pptx.addSlide();
  const textWidth = image ? 6.2 : 11.5;
  slide.addShape('rect', { x: 0, y: 0, w: 0.22, h: 7.5, fill: { color: accent } });
  slide.addText(claim, {
    x: 0.9,
    y: 0.6,
    w: 11.5,
    h: 1.3,
    fontSize: 32,
    bold: true,
    color: INK,
    fontFace: FONT,
    valign: 'top',
    fit: 'shrink',
  });
  if (points.length > 0) {
    const lines = points.map((text) => ({ text, options: { bullet: { indent: 18 }, breakLine: true } }));
    slide.addText(lines, {
      x: 0.9,
      y: 2.2,
      w: textWidth,
      h: 4.3,
      fontSize: 24,
      color: INK,
      fontFace: FONT,
      valign: 'top',
      paraSpaceAfter: 14,
    });
  }
  if (image) {
    slide.addImage({
      path: image,
      x: 7.5,
      y: 2.2,
      w: 4.9,
      h: 4.3,
      sizing: { type: 'contain', w: 4.9, h: 4.3 },
    });
  }
  slide.addText(String(index + 2), {
    x: 12.2,
    y: 6.9,
    w: 0.7,
    h: 0.35,
    fontSize: 12,
    color: MUTED,
    align: 'right',
  });
  if (notes) slide.addNotes(notes);
}

if (sources.length > 0) {
  const slide = pptx.addSlide();
  slide.addText('출처', {
    x: 0.9,
    y: 0.6,
    w: 11.5,
    h: 0.9,
    fontSize: 28,
    bold: true,
    color: INK,
    fontFace: FONT,
  });
  slide.addText(sources.join('\n'), {
    x: 0.9,
    y: 1.7,
    w: 11.5,
    h: 5,
    fontSize: 16,
    color: MUTED,
    fontFace: FONT,
    valign: 'top',
    paraSpaceAfter: 8,
  });
}

await pptx.writeFile({ fileName: file });
console.log(`${file}: ${slides.length + 1 + (sources.length > 0 ? 1 : 0)} slides`);
