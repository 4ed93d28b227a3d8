/**
 * Messages can't place texts beside each other with styles, as web pages do that people paste. Without a space, "Class 5"
 * and "25 points" would become "Class 525 points".
 */
export function separateColumns(fragment: DocumentFragment): void {
  for (const element of fragment.querySelectorAll<HTMLElement>('[style*="float" i]')) {
    // A single character is the large first letter of a text.
    if (/left|right/.test(element.style.cssFloat) && element.textContent.length > 1) separate(element)
  }
  for (const container of fragment.querySelectorAll<HTMLElement>('[style*="flex" i], [style*="grid" i]'))
    if (/flex|grid/.test(container.style.display)) for (const element of container.children) separate(element)
}

function separate(element: Element): void {
  // Columns of newsletters would no longer fit beside each other.
  if ((element as HTMLElement).style.display === 'inline-block') return
  element.before(' ')
  element.after(' ')
}
