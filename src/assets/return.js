// Where a login in a browser window ends: it hands what the site has sent to the application, which waits in another
// window, or opens the application here.
const answer = location.hash.slice(1);
// Neither the address bar nor the history keeps it.
history.replaceState(null, '', location.pathname);

const channel = new BroadcastChannel('calvenor-launch');
const nobodyWaits = setTimeout(() => {
  sessionStorage.setItem('calvenor-launch', answer);
  location.replace('../');
}, 1500);

channel.onmessage = ({ data }) => {
  if (data.text) {
    clearTimeout(nobodyWaits);
    document.getElementById('text').textContent = data.text;
    window.close();
  }
};
addEventListener('DOMContentLoaded', () => channel.postMessage({ answer }));
