/** The browser would open a dropped file, perhaps in the place of the page. The result ends it. */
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
