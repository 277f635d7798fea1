/*
 * Answers each message with one boolean, matched outside the page's own thread.
 */
import { matchesAny } from './addon-matches';

onmessage = ({ data: { texts, pattern } }: MessageEvent<{ texts: string[]; pattern: string }>): void => {
  postMessage(matchesAny(texts, pattern));
};
