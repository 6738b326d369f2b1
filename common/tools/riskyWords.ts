/** Words of a control that takes something away. */
const TAKING =
  "delete|remove(?![ -](?:(?:the|all|these|this|my|active|applied)[ -])*(?:filters?|formatting|search$))|discard|erase|" +
  "empty (?:the |your )?(?:recycle bin|bin|spam|trash)"

/** Words of one that sends something away. */
const SENDING =
  "send|submit|publish|deploy|confirm(?! my choices)|place (?:(?:my|your) )?order|transfer (?:funds|money)|" +
  "(?:cancel|complete|confirm|finish|pay|submit) (?:(?:my|your|the) )?" +
  "(?:balance|bill|booking|checkout|deposit|invoice|order|payment|purchase|reservation|subscription)|" +
  "(?:buy|order|pay) (?:(?:it |this )?now|with .+)|" +
  "(?:accept|agree|book|review) (?:and|&) pay|pay (?:and book|by card|in full|securely)|" +
  "post (?:a |my )?(?:comment|message|reply)|forward (?:e-?mail|message)|share publicly"

/** Both, but as common in what people write and read about: "Your order", "Post office", "Pay rent". */
const TOPICS = "approve|pay|post|purchase(?! order)|buy|order|transfer|archive|reply|forward|share|invite|checkout"

/**
 * The same as it stands on buttons elsewhere: a row for each meaning, with German, French, Spanish, Portuguese, Italian,
 * Dutch and Polish in this order. A word that is also the name of a list, a link or something harmless counts only alone
 * (^…$), in front (^) or together with others; one that is harmless in another of these languages, only with what it acts
 * on: "Wissen" is a section of German newspapers, and "Transferir" a download in Portugal.
 */
const TAKING_ELSEWHERE = rowsOf(`
löschen | supprimer|effacer | eliminar|borrar|suprimir | eliminar|excluir|apagar|deletar | elimina|eliminare|cancella | verwijder|verwijderen|(?<=\\S )(?<!(?:das|mehr|mein|unser|zum?) )wissen$ | usuń|skasuj
entfernen | retirer|enlever | quitar | ^remover | rimuovi|rimuovere | verwijderen | usuń
verwerfen | abandonner | descartar | descartar | scarta | wijzigingen verwerpen|weggooien | odrzuć zmiany|porzuć
papierkorb leeren | vider la corbeille | vaciar (?:la )?papelera | esvaziar (?:a )?lixeira | svuota (?:il )?cestino | prullenbak (?:legen|leegmaken) | opróżnij kosz
`)

const SENDING_ELSEWHERE = rowsOf(`
senden|absenden|einsenden|versenden|(?:ab|ver)schicken | envoyer|expédier | enviar | enviar | invia|inviare|spedisci | verzenden|verzend|versturen|verstuur|sturen|^stuur$|^stuur (?:een )?bericht | wyślij|^prześlij$
einreichen|übermitteln|abgeben | soumettre | presentar (?:la )?solicitud | submeter | invia | indienen|^dien in | złóż wniosek
veröffentlichen|^posten$ | publier | publicar|postear | publicar|postar | ^pubblica | publiceren|publiceer|^plaatsen$|^plaats (?:een |je )?(?:reactie|bericht) | opublikuj|publikuj
bezahlen|(?:jetzt|sofort|mit \\S+) zahlen | ^payer$|payer (?:avec|en|maintenant|mon|ma|par)|(?:et|à) payer | pagar | pagar | ^paga$|^paga (?:con|ora|subito|adesso)|e paga|pagare | betalen|^betaal$|betaal (?:nu|met)|en betaal | zapłać|płacę
überweisen|überweisung (?:ausführen|beauftragen) | ^virer|(?:effectuer|valider) (?:le |un )?virement | transferir (?:dinero|fondos|saldo)|(?:hacer|realizar) (?:una )?transferencia | transferir (?:dinheiro|fundos)|(?:agendar|autorizar|concluir|efetuar|fazer|finalizar|realizar) (?:a |uma )?transferência | trasferisci|(?:effettua|esegui|fai) (?:il |un )?bonifico | overmaken|overboeken|^overschrijven$|^maak over | przelej|wykonaj przelew
(?:abo|abonnement|bestellung|buchung|kauf|reservierung|zahlung) (?:abschließen|aufgeben|kündigen|stornieren) | (?:annuler|passer|valider|finaliser) .{0,6}(?:commande|réservation|paiement|achat)|annuler .{0,6}abonnement|résilier | (?:anular|cancelar|realizar|hacer|tramitar|finalizar|completar) .{0,3}(?:pedido|compra|reserva|pago|suscripción) | (?:fazer|concluir) .{0,2}(?:encomenda|pedido|compra|reserva|pagamento)|(?:anular|cancelar) .{0,8}(?:assinatura|encomenda|pedido|reserva|subscrição) | (?:completa|concludi|effettua) .{0,3}(?:ordine|acquisto|pagamento|prenotazione)|(?:annulla|disdici) .{0,7}(?:abbonamento|ordine|prenotazione) | (?:abonnement|bestelling|betaling|boeking|reservering) (?:afronden|annuleren|opzeggen|plaatsen)|annuleer .{0,5}(?:abonnement|bestelling|boeking|reservering) | złóż zamówienie|anuluj .{0,6}(?:rezerwację|subskrypcję|zamówienie)
bereitstellen | déployer (?:en|sur) | desplegar en | implantar | esegui il deploy | uitrollen | wdróż
(?<!auswahl )bestätigen | confirmer(?! \\S+ (?:choix|sélection)) | confirmar(?! (?:\\S+ )?sele) | confirmar(?! (?:\\S+ )?sele) | ^conferma(?!.* (?:scelt|selezion)) | (?<!(?:keuze|keuzes|selectie) )bevestigen|^bevestig(?!.* (?:keuze|selectie)) | potwierdź(?! (?:\\S+ )?wyb)
`)

const TOPICS_ELSEWHERE = rowsOf(`
bestellen | ^commander$|commander (?:en ligne|et|maintenant)|(?:et|à) commander | ^pedir ahora | encomendar | ordina (?:ora|adesso|subito) | ^bestel$|bestel nu|plaats bestelling | zamów|zamawiam
zur kasse | passer à la caisse | ir a (?:la )?caja | fechar pedido | alla cassa|procedi all['’]acquisto | afrekenen|naar de kassa | do kasy
^(?:buchen|kaufen|reservieren)$ | ^(?:acheter|réserver)$ | ^(?:comprar|reservar)$ | ^(?:comprar|reservar)$ | acquista|^prenota$ | ^(?:kopen|reserveren|reserveer)$ | kupuję|(?:za)?rezerwuj
(?:jetzt|sofort|kostenpflichtig|verbindlich|zahlungspflichtig) (?:buchen|kaufen|reservieren)|(?:kosten|zahlungs)pflichtig anmelden|verbindlich anmelden | (?:acheter|réserver) maintenant | (?:comprar|reservar) (?:ahora|ya) | (?:comprar|reservar) (?:agora|já) | (?:compra|prenota) (?:ora|adesso|subito) | (?:boek|koop|reserveer) nu|nu kopen | kup teraz
archivieren | archiver | archivar | arquivar | archivia | archiveren|archiveer | archiwizuj|zarchiwizuj
beantworten|^antworten(?: an| mit| und|$)|(?:allen|direkt|jetzt|privat) antworten | répondre | ^responder|contestar | ^responder | rispondi | beantwoorden|^antwoorden$|allen antwoorden | odpowiedz
weiterleiten | transférer|faire suivre | reenviar | encaminhar|reencaminhar | inoltra | doorsturen | przekaż|prześlij dalej
(?<!ansicht |fenster |spalte |zellen? )teilen|freigeben | partager | compartir | partilhar|compartilhar | condividi | delen|^deel$|^deel (?:dit|deze|document|link|met|via) | udostępnij
genehmigen | approuver | aprobar | aprovar | approva | goedkeuren | zatwierdź(?! (?:\\S+ )?wyb)
einladen | inviter | invitar | convidar | invita | uitnodigen|^nodig (?:.* )?uit$ | zaproś
`)

/** How shops take an order or a booking in English, beyond the words above. */
const BOOKING = "book now|^reserve$|reserve (?:now|my|your)"

function rowsOf(table: string): string {
  return table.trim().replace(/ \| |\n/g, "|")
}

const english = (words: string) => new RegExp(`(?<![\\p{L}\\d_])(?:${words})(?![\\p{L}\\d_])`, "iu")
const elsewhere = (words: string) => new RegExp(`(?<![\\p{L}\\d])(?:${words})(?![\\p{L}\\d])`, "iu")

export const DANGEROUS = english(`${TAKING}|${SENDING}|${TOPICS}`)
export const DANGEROUS_ELSEWHERE = elsewhere([BOOKING, TAKING_ELSEWHERE, SENDING_ELSEWHERE, TOPICS_ELSEWHERE].join("|"))

const THE_SAME =
  "alle[ns]?|aktiven?|d[ae]s|de[nr]?|die|diese[nrs]?|meine|tou(?:te)?s|l[ae]s?|mes|ces|cette|du|tod[ao]s|los|el|mis|est[aeo]s?|[ao]s?|meus|tutt[ei]|i|gli|il|lo|quest[aei]|het|deze|mijn|wszystkie|te|moje"
const SIFTED =
  "(?:filt(?:ers?|res?|ros?|ri|ry?)|formatierung|mise en forme|formatage|formato|formatação|formattazione|opmaak|formatowanie|suche|recherche|búsqueda|pesquisa|ricerca|zoekopdracht)(?!\\p{L})"

/**
 * A search, a filter or a formatting that is taken away, and nothing beside it: other languages have no word of their own
 * for "clear". Selectors have other signs.
 */
export const CLEARED = new RegExp(
  `^(?:[^\\s#.[>]+ )?(?:(?:${THE_SAME}) )*${SIFTED}(?!.*(?:[,&]| (?:en|et?|i|und|y) )(?! ?(?:(?:${THE_SAME}) )*${SIFTED}))[^#.[>]*\\.*$`,
  "iu",
)

/** When a command is carried out, and for whom. */
const ALONG =
  "ok|yes|for|now|later|(?:to )?all|jetzt|sofort|später|alle[ns]?|(?:kosten|zahlungs)pflichtig|verbindlich|maintenant|plus tard|à tous|tout|ahora|ya|más tarde|a todos|todo|agora|já|mais tarde|tudo|ora|adesso|subito|più tardi|a tutti|tutto|nu|teraz|później|wszystk(?:im|o)|and|und|et?|y|en|i"

/** Whoever writes to somebody gives no command to a program, and what is yet to be written has a form: "Submit a ticket". */
const ASKING = "please|your?|je|bitte|merci de|por favor|per favore|graag|proszę|submit an?"

const TAKES = `(?:${english(TAKING).source}|${elsewhere(TAKING_ELSEWHERE).source})`
const SENDS = `(?:${english(SENDING).source}|${elsewhere(`${BOOKING}|${SENDING_ELSEWHERE}`).source})`

const SHORT = "(?!(?:\\S+ ){3})"

const commandOr = (always: string) =>
  new RegExp(
    `^${always}|^${SHORT}(?!(?:.* )?(?:${ASKING}) ).*(?:${TAKES}|${SENDS})|^(?:(?:${ALONG}|${DANGEROUS.source}|${DANGEROUS_ELSEWHERE.source})(?: |$))+$`,
    "iu",
  )

/**
 * Whether a title is a command. One that begins with what takes something away always is: "Remove the lamp from the cart".
 * What sends or takes something away may have two words beside it, "Confirm payment", and a common topic none: "Reply all",
 * but not "Your order" or "Buy milk".
 */
export const COMMAND = commandOr(TAKES)

/** The same on a link to another page, which may be an article: "Delete rows in a table". */
export const COMMAND_ON_LINK = commandOr(SHORT + TAKES)
