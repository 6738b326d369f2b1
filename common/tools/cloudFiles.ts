// Word and PDF files in the cloud, as a model hears of them that reads and writes cloud documents as texts.

/** Whoever writes a text in the place of such a file leaves a document that nobody can open. */
export const FILE_STAYS =
  "Nothing was changed: this is a Word or PDF file, which no text can replace. Change the document in the Library, then bring the cloud copy up to date with upload_library_doc."

export const FILE_UNREAD =
  "This is a Word or PDF file, which can't be read on the server. In the application, a chat reads it with cloud_read."
