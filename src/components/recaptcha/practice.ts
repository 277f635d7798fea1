import { definePractice } from '@site/practice';

/** In seconds. */
const EXPIRES_IN = 120;

/** A test that believes everybody. */
export default definePractice({
  pages: {
    '/app/recaptcha': (_, response, { site }) => {
      const answer = site.createCaptchaAnswer(EXPIRES_IN);
      response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' });
      response.end(`<!doctype html><html lang="en"><title>Are you human?</title>
        <meta name="viewport" content="width=device-width"><body style="font: 1rem sans-serif; padding: 2rem">
        <label><input type="checkbox" onchange='parent.postMessage(${JSON.stringify({ recaptcharesponse: answer, expiresin: EXPIRES_IN })}, "*")'> I am human</label>`);
    },
  },
});
