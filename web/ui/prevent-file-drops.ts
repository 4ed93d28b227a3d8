/** Prevents the browser from opening a dropped file, which could replace the page. The returned function ends this. */
export function preventFileDrops(): () => void {
  addEventListener('dragover', preventDrop)
  return () => removeEventListener('dragover', preventDrop)
}

function preventDrop(event: DragEvent): void {
  if (!isFileDrag(event)) return
  event.preventDefault()
  event.dataTransfer.dropEffect = 'none'
}

export function isFileDrag(event: DragEvent): event is DragEvent & { dataTransfer: DataTransfer } {
  return event.dataTransfer?.types.includes('Files') === true
}
