/**
 * Draws a leaf as SVG text from its number alone, so the same number gives the same picture. The
 * outlines share a box of 200 by 200, into which drawLeaf also puts the paper, the veins and the
 * strip. Numbers must be whole and not negative.
 */
const SHAPES = [
  // A fan, lobes, a star, and two that are only pointed.
  'M100 172 L96 128 C44 124 20 84 30 56 C58 32 86 40 100 66 C114 40 142 32 170 56 C180 84 156 124 104 128 Z',
  'M100 18 C118 18 122 34 114 44 C134 38 146 54 130 70 C152 68 158 90 134 100 C152 104 150 126 126 126 C132 146 114 152 104 150 L102 184 L98 184 L96 150 C86 152 68 146 74 126 C50 126 48 104 66 100 C42 90 48 68 70 70 C54 54 66 38 86 44 C78 34 82 18 100 18 Z',
  'M100 20 L114 62 L140 48 L136 78 L176 82 L146 108 L156 134 L106 128 L102 184 L98 184 L94 128 L44 134 L54 108 L24 82 L64 78 L60 48 L86 62 Z',
  'M100 18 C146 56 156 116 103 158 L102 184 L98 184 L97 158 C44 116 54 56 100 18 Z',
  'M100 22 L150 112 C140 142 120 152 103 150 L102 184 L98 184 L97 150 C80 152 60 142 50 112 Z',
];
/**
 * One more than there are outlines, so leaf 5 has the first outline again, but in another colour.
 */
const COLOURS = ['#e3b021', '#8a5a22', '#b5342a', '#9a4a2e', '#7d9a45', '#4d7a4a'];

/** A pressed leaf on paper. */
export function drawLeaf(leaf: number): Buffer {
  const colour = COLOURS[leaf % COLOURS.length];

  // The turn stays below 40 degrees: leaf 2 gets 6 and leaf 3 gets 29.
  return Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 200 200" width="600" height="600">
<rect width="200" height="200" fill="#efe7d8"/>
<g transform="rotate(${(leaf * 23) % 40} 100 100)"><path d="${SHAPES[leaf % SHAPES.length]}" fill="${colour}"/>
<path d="M100 176 V52 M100 126 L70 96 M100 126 L130 96 M100 98 L78 74 M100 98 L122 74" fill="none" stroke="#fff6" stroke-width="2"/></g>
<rect x="108" y="160" width="46" height="14" fill="#fffc" transform="rotate(-14 130 167)"/></svg>`,
  );
}
