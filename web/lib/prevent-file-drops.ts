/**
 * Prevents the browser from opening a dropped file, which could replace the page. Each frame needs this, too. The
 * returned function ends this.
 */
export function preventFileDrops(page: Window): () => void {
  page.addEventListener('dragover', preventDrop)
  return () => page.removeEventListener('dragover', preventDrop)
}

function preventDrop(event: DragEvent): void {
  if (!isFileDrag(event)) return
  event.preventDefault()
  event.dataTransfer.dropEffect = 'none'
}

export function isFileDrag(event: DragEvent): event is DragEvent & { dataTransfer: DataTransfer } {
  return event.dataTransfer?.types.includes('Files') === true
}
