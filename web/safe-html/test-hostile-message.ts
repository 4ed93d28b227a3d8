/**
 * A message with everything that a hostile sender may try, and with an image and a tracking pixel that only load on
 * request.
 */
export const HOSTILE_MESSAGE = `
  <style>@import "https://a.invalid/1.css"; p { background: url(https://a.invalid/2.png) } @font-face { font-family: x; src: url(https://a.invalid/3.woff) }</style>
  <script>parent.hacked = 1</script><img src="x" onerror="parent.hacked = 2"><svg onload="parent.hacked = 3"></svg>
  <div style="position:fixed;inset:0;z-index:9999;background:url(https://a.invalid/4.png)">Overlay</div>
  <a href="javascript:parent.hacked=4" onclick="parent.hacked = 5">Press me</a>
  <form action="https://a.invalid/5" method="post"><input name="password" autofocus><button>Log in</button></form>
  <meta http-equiv="refresh" content="0;url=https://a.invalid/6"><base href="https://a.invalid/7/"><link rel="prefetch" href="https://a.invalid/8">
  <iframe src="https://a.invalid/9"></iframe><object data="https://a.invalid/10"></object><video src="https://a.invalid/11" poster="https://a.invalid/12"></video>
  <img src="https://a.invalid/pixel.gif" width="1" height="1"><img src="https://a.invalid/photo.png" alt="A photo"><p font="x">The text.</p>`
