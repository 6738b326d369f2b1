/** Runs `act` when all of the page's own listeners have seen an event, so that they find it untouched. */
export function afterPage<Type extends keyof WindowEventMap>(
  type: Type,
  act: (event: WindowEventMap[Type]) => void,
): void {
  const moveToTheEnd = () => {
    window.removeEventListener(type, act)
    window.addEventListener(type, act)
  }
  window.addEventListener(type, moveToTheEnd, true)
}
