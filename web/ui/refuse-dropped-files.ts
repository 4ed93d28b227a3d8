/** The browser would open a dropped file, perhaps in the place of the page. The result ends it. */
export function refuseDroppedFiles(): () => void {
  addEventListener('dragover', refuse)
  return () => removeEventListener('dragover', refuse)
}

function refuse(event: DragEvent): void {
  if (!bringsFiles(event)) return
  event.preventDefault()
  event.dataTransfer.dropEffect = 'none'
}

export function bringsFiles(event: DragEvent): event is DragEvent & { dataTransfer: DataTransfer } {
  return event.dataTransfer?.types.includes('Files') === true
}
