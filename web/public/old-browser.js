// Shows a message in browsers that can't run the page. Written in syntax that old browsers understand.
if (!RegExp.escape || !Promise.withResolvers || !window.Intl || !Intl.Segmenter) {
  const root = document.getElementById('root')
  root.textContent = 'Tavro needs a newer browser: Chrome or Edge 136, Firefox 134, Safari 18.2, or any later one.'
  root.style.padding = '2em'
}
