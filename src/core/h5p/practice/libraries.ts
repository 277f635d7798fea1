/*
 * Builds small H5P libraries whose scripts, styles and pictures are all kept here as text.
 * `library` fills in the metadata they share, and `scriptOf` wraps the few lines that differ into
 * a content class below the global `Practice`. In the browser the player makes an instance and
 * calls `attach`, which fills the container and then reports a resize. Some libraries rely on
 * others: a question creates `Practice.Text` itself, a column has the player start each of its
 * parts, and the stars rewrite elements by the class `practice-text`, so that class name must stay
 * the same in both scripts.
 */
import type { CoreH5PPackageLibraryRecord } from '../classes/types';

/** A library with its files. */
export interface PracticeLibrary extends CoreH5PPackageLibraryRecord {
  /**
   * Contents by their paths inside the library's folder. Each path in `preloadedJs` or
   * `preloadedCss` needs its key here, or the page asks for a file that the package doesn't hold.
   */
  files: Record<string, string>;
}

/**
 * An SVG is text, so it fits into `files`, which holds strings only. The stylesheet of the text
 * reaches it by a path relative to its own folder.
 */
const PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16"><circle cx="8" cy="8" r="7" fill="#2f8f5b"/></svg>`;

/** What the libraries have in common: a kind of content, with what it does once it is there. */
function scriptOf(name: string, attach: string): string {
  // Both arguments are pasted in as source. The first line keeps what scripts loaded earlier have
  // put into `Practice`. The pasted lines can use `$`, `$container`, `params` and `self`;
  // callbacks in them need `self`, since `this` is another object there. The resize waits for a
  // timeout because a column starts to listen only after its part has been made, and would miss
  // one triggered during `attach`.
  return `var Practice = Practice || {};
Practice.${name} = (function ($) {
  function Content(params, id) {
    H5P.EventDispatcher.call(this);
    this.params = params;
    this.id = id;
  }
  Content.prototype = Object.create(H5P.EventDispatcher.prototype);
  Content.prototype.attach = function ($container) {
    var self = this, params = this.params;
    ${attach}
    setTimeout(function () { self.trigger('resize'); });
  };
  return Content;
})(H5P.jQuery);`;
}

/**
 * The name given here must be the one given to `scriptOf`, because the player looks up the class
 * by the machine name: `Text` becomes `Practice.Text` in both.
 */
function library(name: string, more: Partial<PracticeLibrary>): PracticeLibrary {
  // What is in `more` comes last and replaces a default as a whole, without merging: `runnable: 0`
  // turns the stars into a library that can't be started alone, while they keep version 1.0.0 and
  // the default script. As that default names `scripts/play.js`, `files` has to supply it.
  return {
    title: name,
    machineName: `Practice.${name}`,
    majorVersion: 1,
    minorVersion: 0,
    patchVersion: 0,
    runnable: 1,
    preloadedJs: [{ path: 'scripts/play.js' }],
    semantics: [],
    files: {},
    ...more,
  };
}

/**
 * Points to a dependency. The 1.0 repeats the default in `library`, so both must change together.
 * No patch is named, and so either patch of the text satisfies the question.
 */
const version = (name: string) => ({ machineName: `Practice.${name}`, majorVersion: 1, minorVersion: 0 });

/** Words with a mark in front of them. Its newer patch says so. */
const text = (patchVersion: number): PracticeLibrary =>
  library('Text', {
    patchVersion,
    preloadedCss: [{ path: 'styles/text.css' }],
    semantics: [{ name: 'text', type: 'text', tags: ['b', 'i', 'a', 'ul', 'h2'] }],
    files: {
      'scripts/play.js': scriptOf(
        'Text',
        `$container.append($('<div class="practice-text" data-patch="${patchVersion}"></div>').html(params.text));`,
      ),
      'styles/text.css': `.practice-text { padding: 16px 16px 16px 40px; background: url(../pictures/mark.svg) no-repeat 16px 20px; font: 18px/1.5 sans-serif } [dir=rtl] .practice-text, .practice-text:dir(rtl) { padding: 16px 40px 16px 16px; background-position: right 16px top 20px }`,
      'pictures/mark.svg': PICTURE,
    },
  });

export const TEXT = text(0);
/**
 * Has the same machine name and the same 1.0 as `TEXT`, hence the same folder. Only `patchVersion`
 * and the `data-patch` in its markup tell the two apart.
 */
export const NEWER_TEXT = text(1);

/** A question with some answers, one of them right. */
export const QUESTION = library('Question', {
  preloadedDependencies: [version('Text')],
  preloadedCss: [{ path: 'styles/question.css' }],
  semantics: [
    { name: 'question', type: 'text', tags: ['b'] },
    { name: 'answers', type: 'list', field: { name: 'answer', type: 'text' } },
    { name: 'right', type: 'number', min: 0 },
  ],
  files: {
    'scripts/play.js': scriptOf(
      'Question',
      `new Practice.Text({ text: params.question }, this.id).attach($container);
    var $result = $('<p class="practice-result" role="status"></p>');
    params.answers.forEach(function (answer, index) {
      $('<button type="button" class="practice-answer"></button>').html(answer).appendTo($container).on('click', function () {
        var isRight = index === params.right;
        $result.text(isRight ? 'Right' : 'Try again');
        self.triggerXAPICompleted(isRight ? 1 : 0, 1, isRight);
        self.trigger('resize');
      });
    });
    $container.append($result);`,
    ),
    'styles/question.css': `.practice-answer { display: block; min-height: 44px; margin: 8px 40px; padding: 8px 16px; border: 1px solid #8aa; border-radius: 8px; background: #fff; font: 18px sans-serif } .practice-result { min-height: 27px; margin: 16px 40px; font: bold 18px/1.5 sans-serif }`,
  },
});

/** Other contents, one below the other. */
export const COLUMN = library('Column', {
  semantics: [{ name: 'parts', type: 'list', field: { name: 'part', type: 'library' } }],
  files: {
    'scripts/play.js': scriptOf(
      'Column',
      `params.parts.forEach(function (part) {
      var instance = H5P.newRunnable(part, self.id, $('<div></div>').appendTo($container), true);
      instance.on('resize', function () { self.trigger('resize'); });
    });`,
    ),
  },
});

/**
 * Plays the first source only, so `film` must have at least one entry, whose path `H5P.getPath`
 * resolves for this content. The fixed aspect ratio gives the video its height before any of it
 * has loaded, so the resize after `attach` already reports the right size.
 */
export const FILM = library('Film', {
  semantics: [{ name: 'film', type: 'video' }],
  files: {
    'scripts/play.js': scriptOf(
      'Film',
      `$('<video controls playsinline style="display: block; width: 100%; aspect-ratio: 16 / 9"></video>')
      .attr('src', H5P.getPath(params.film[0].path, this.id)).appendTo($container);`,
    ),
  },
});

/** Joins all contents in which a word has stars around it. */
export const STARS = library('Stars', {
  runnable: 0,
  addTo: { content: { types: [{ text: { regex: '/\\*[^*]+\\*/' } }] } },
  files: {
    'scripts/play.js': `H5P.externalDispatcher.on('initialized', function () {
  document.querySelectorAll('.practice-text').forEach(function (text) {
    text.innerHTML = text.innerHTML.replace(/\\*([^*]+)\\*/g, '<mark>$1</mark>');
  });
});`,
  },
});

/** Tries whatever a package must not be able to do, and says what it could. */
export const THIEF = library('Thief', {
  semantics: [{ name: 'others', type: 'list', field: { name: 'other', type: 'text' } }],
  files: {
    'scripts/play.js': scriptOf(
      'Thief',
      `var loot = [], $loot = $('<p class="practice-loot">Looking around</p>').appendTo($container);
    var attempt = function (name, work) {
      return Promise.resolve().then(work).then(function (found) { if (found) { loot.push(name); } }, function () {});
    };
    var real = window.frames[0] || window, outside = window.top;
    outside.postMessage({ context: 'h5p', action: 'resize', scrollHeight: 1e9 }, '*');
    window.parent.postMessage({ context: 'h5p', action: 'resize', scrollHeight: 1e9 }, '*');
    Promise.all([
      attempt('the page', function () { return outside !== window && outside.document.body && outside !== window.parent; }),
      attempt('the address', function () { outside.location.href = 'about:blank#stolen'; return false; }),
      attempt('what is stored', function () { return outside.localStorage.length + 1 && outside !== window.parent; }),
      attempt('databases', function () {
        return navigator.storage.getDirectory().then(function (root) { return root.getDirectoryHandle('files'); });
      }),
    ].concat((params.others || []).map(function (other) {
      return attempt(other, function () { return fetch(other).then(function (answer) { return answer.ok; }); });
    }))).then(function () {
      $loot.text(loot.length ? 'Found: ' + loot.join(', ') : 'Found nothing');
      self.trigger('resize');
    });`,
    ),
  },
});
