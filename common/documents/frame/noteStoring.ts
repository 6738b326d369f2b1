/** Calls back whenever the page stores something on this computer, by any of the ways that pages have for it. */
export function noteStoring(note: () => void): void {
  const noteCalls = (store: object, name: string) => {
    const act = Reflect.get(store, name) as (...entry: unknown[]) => unknown
    Reflect.set(store, name, function (this: unknown, ...entry: unknown[]) {
      note()
      return act.apply(this, entry)
    })
  }
  noteCalls(Storage.prototype, "setItem")
  for (const name of ["add", "put"]) noteCalls(IDBObjectStore.prototype, name)

  // `localStorage.costs = "12"` calls nothing.
  const own = Object.getOwnPropertyDescriptor(window, "localStorage")
  let noted: Storage | undefined
  const get = (): Storage => {
    noted ??= new Proxy<Storage>(own?.get?.call(window), {
      get(storage, name) {
        const value: unknown = Reflect.get(storage, name)
        return typeof value === "function" ? value.bind(storage) : value
      },
      set(storage, name, value) {
        note()
        return Reflect.set(storage, name, value)
      },
    })
    return noted
  }
  if (own?.get) Object.defineProperty(window, "localStorage", { ...own, get })
}
