// Says what the page only knows once it is open: where it lies, and what its address asks to show around the content.
(function () {
  var here = new URL('.', location.href).href.replace(/\/$/, '');
  var asked = new URLSearchParams(location.search);

  H5PIntegration.baseUrl = H5PIntegration.url = here;
  H5PIntegration.urlLibraries = here + '/libraries';
  H5PIntegration.libraryUrl = here + '/player';
  Object.values(H5PIntegration.contents).forEach(function (content) {
    content.contentUrl = here + '/content';
    asked.forEach(function (value, name) {
      content.displayOptions[name] = value === '1';
    });
  });
})();
