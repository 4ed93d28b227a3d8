// Tells whoever has a browser in which the page cannot run, and so is written for every browser there is.
if (!RegExp.escape || !Promise.withResolvers || !window.Intl || !Intl.Segmenter) {
  const root = document.getElementById('root')
  root.textContent = 'Tavro needs a newer browser: Chrome or Edge 136, Firefox 134, Safari 18.2, or any later one.'
  root.style.padding = '2em'
}
