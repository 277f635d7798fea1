import { PracticeError, definePractice } from '@site/practice';

const PDF = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]>>endobj
trailer<</Root 1 0 R>>
`;
const PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 360" width="640" height="360">
  <rect width="640" height="360" fill="#bfe3d0"/><circle cx="320" cy="180" r="120" fill="#2f7d5b"/></svg>`;
const PAGE = `<!doctype html><html lang="en"><title>A page of the site</title><meta name="viewport" content="width=device-width">
  <body style="font: 1rem sans-serif; padding: 1rem"><h1>A page of the site</h1><p>It stands in a frame.</p><a href="/" target="_top">Leave the application</a>`;

/** Files that the gallery shows, and a board for its notes. */
export default definePractice({
  functions: {
    gallery_add_note: ({ text }) => {
      if (text.includes('!')) {
        throw new PracticeError('gallery_loud', 'Notes on this board have no exclamation marks.');
      }

      return null;
    },
  },
  setup(world) {
    world.addFile('gallery/notes.pdf', PDF, 'application/pdf');
    world.addFile('gallery/leaf.svg', PICTURE, 'image/svg+xml');
    world.addFile('gallery/page.html', PAGE, 'text/html; charset=utf-8', { isPublic: true });
  },
});
