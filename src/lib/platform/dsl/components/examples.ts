/** One node with a typical use of its props, as compact JSON, for the types whose props don't explain themselves. */
export const COMPONENT_EXAMPLES: Readonly<Record<string, string>> = {
  Section:
    '{"type":"Section","title":"Opening hours","anchor":"hours","variant":"plain","children":[{"type":"Text","content":"Tuesday to Sunday, 9 to 18"}]}',
  Row: '{"type":"Row","fit":"content","justify":"between","align":"center","children":[{"type":"Heading","content":"Orders"},{"type":"Button","label":"New order","onClick":[{"type":"state.set","target":"orderOpen","value":true}]}]}',
  Grid: '{"type":"Grid","columns":3,"children":[{"type":"Stat","label":"Guests","value":"{{ collection.guests.count() }}"},{"type":"Stat","label":"Tables","value":"{{ collection.tables.count() }}"},{"type":"Stat","label":"Seats","value":"{{ collection.tables.sum(\'seats\') }}"}]}',
  Hero: '{"type":"Hero","eyebrow":"Pottery studio","title":"Make your first bowl this weekend","subtitle":"Two hours, clay and glaze included","background":"mesh","motion":"drift","children":[{"type":"Button","label":"Book a place","size":"lg","onClick":[{"type":"navigate","to":"booking"}]}]}',
  KeyValue:
    '{"type":"KeyValue","source":"{{ state.invoice }}","fields":[{"field":"number","label":"Invoice"},{"field":"total","label":"Total","format":"currency"},{"field":"dueOn","label":"Due","format":"date"}]}',
  Icon: '{"type":"Icon","name":"calendar","size":"sm","tone":"muted"}',
  Table:
    '{"type":"Table","source":"{{ collection.tasks }}","columns":[{"field":"title","label":"Task","width":280},{"field":"owner","label":"Owner"},{"field":"dueOn","label":"Due"}],"defaultSort":{"field":"dueOn","dir":"asc"},"pageSize":20,"selection":{"bindTo":"selectedTasks","key":"_id"},"rowTone":{"field":"status","map":{"late":"destructive","done":"success"}},"onRowClick":[{"type":"state.set","target":"task","value":"{{ this }}"}],"rowActions":[{"label":"Delete","variant":"destructive","confirm":true,"onClick":[{"type":"operation.call","operation":"platform.db.delete","params":{"collection":"tasks","where":{"_id":"{{ this._id }}"}}}]}]}',
  Chart:
    '{"type":"Chart","variant":"line","source":"{{ query.salesByMonth }}","title":"Sales","xLabel":"Month","yLabel":"Orders","height":"lg"}',
  List: '{"type":"List","source":"{{ collection.recipes }}","itemKey":"_id","columns":3,"emptyText":"No recipes yet","children":[{"type":"Card","title":"{{ this.name }}","image":"{{ this.photo }}","children":[{"type":"Badge","label":"{{ this.minutes }} min"}]}]}',
  Select:
    '{"type":"Select","label":"Room","bindTo":"form.room","placeholder":"Choose a room","options":[{"value":"garden","label":"Garden room"},{"value":"attic","label":"Attic"}]}',
  RadioGroup:
    '{"type":"RadioGroup","variant":"chips","bindTo":"filter.status","options":["All","Open","Done"],"onChange":[{"type":"query.refresh","query":"tickets"}]}',
  MultiSelect:
    '{"type":"MultiSelect","label":"Toppings","bindTo":"form.toppings","source":"{{ collection.toppings.map(\'name\') }}","emptyText":"Nothing in stock"}',
  FileUpload:
    '{"type":"FileUpload","label":"Receipts","accept":"image/*,.pdf","multiple":true,"onChange":[{"type":"operation.call","operation":"platform.db.insert","params":{"collection":"receipts","rows":[{"fileId":"{{ this.id }}","name":"{{ this.name }}"}]}}]}',
  Modal:
    '{"type":"Modal","open":"state.guestOpen","title":"Add a guest","onClose":[{"type":"state.set","target":"guestOpen","value":false}],"children":[{"type":"TextInput","label":"Name","bindTo":"form.name"},{"type":"Row","children":[{"type":"Button","label":"Cancel","variant":"secondary","onClick":[{"type":"state.set","target":"guestOpen","value":false}]},{"type":"Button","label":"Add","disabled":"!state.form.name","onClick":[{"type":"operation.call","operation":"platform.db.insert","params":{"collection":"guests","rows":[{"name":"{{ state.form.name }}"}]}},{"type":"state.set","target":"guestOpen","value":false}]}]}]}',
  Video: '{"type":"Video","asset":"tour.mp4","posterAsset":"tour.jpg","rounded":true}',
  Audio: '{"type":"Audio","src":"{{ this.recordingUrl }}"}',
  Embed: '{"type":"Embed","src":"https://player.example.com/embed/4711","title":"How the loom works","aspect":"16:9"}',
  Navbar:
    '{"type":"Navbar","brand":"Harbour Bakery","logo":"logo.png","links":[{"label":"Bread","to":"bread"},{"label":"Find us","to":"#find-us"}],"children":[{"type":"Button","label":"Order","size":"sm","onClick":[{"type":"navigate","to":"order"}]}]}',
  SideNav:
    '{"type":"SideNav","brand":"Clinic desk","links":[{"label":"Today","to":"home","icon":"calendar"},{"label":"Patients","to":"patients","icon":"users","badge":"{{ collection.patients.count() }}"},{"label":"Settings","to":"settings","icon":"settings"}],"children":[{"type":"Heading","level":1,"content":"Today"}]}',
  Footer:
    '{"type":"Footer","description":"Fresh from the oven since 1987","links":[{"label":"Write to us","to":"mailto:hello@example.com"}],"copyright":"Harbour Bakery"}',
  Link: '{"type":"Link","label":"Download the menu","to":"asset:menu.pdf?filename=Menu.pdf"}',
  Breadcrumb: '{"type":"Breadcrumb","items":[{"label":"Courses","to":"courses"},{"label":"{{ state.course.title }}"}]}',
  Pagination:
    '{"type":"Pagination","bindTo":"page","totalPages":"{{ Math.ceil(query.bookCount.value / 20) }}","onChange":[{"type":"query.refresh","query":"books"}]}',
  Progress:
    '{"type":"Progress","label":"Collected","value":"{{ collection.donations.sum(\'amount\') }}","max":5000,"variant":"success"}',
  Tooltip:
    '{"type":"Tooltip","content":"Counted at midnight","side":"right","children":[{"type":"Icon","name":"info","size":"sm"}]}',
  Accordion:
    '{"type":"Accordion","defaultOpen":0,"items":[{"label":"Can I bring a dog?","children":[{"type":"Text","content":"Yes, on a lead."}]},{"label":"Is there parking?","children":[{"type":"Text","content":"Behind the house, free of charge."}]}]}',
  Slider: '{"type":"Slider","label":"Budget","bindTo":"filter.budget","min":0,"max":2000,"step":50}',
  Switch:
    '{"type":"Switch","label":"Remind me by e-mail","bindTo":"settings.remind","onChange":[{"type":"ui.toast","message":"Saved","variant":"success"}]}',
  TimePicker: '{"type":"TimePicker","label":"Pick-up","bindTo":"form.pickUpAt","min":"08:00","max":"18:30"}',
  DateTimePicker: '{"type":"DateTimePicker","label":"Starts","bindTo":"form.startsAt","min":"2026-01-01T00:00"}',
  Combobox:
    '{"type":"Combobox","label":"City","bindTo":"form.city","placeholder":"Type a name","source":"{{ collection.cities.map(\'name\') }}"}',
  RichTextEditor:
    '{"type":"RichTextEditor","label":"Minutes","bindTo":"meeting.minutes","placeholder":"What was decided?","rows":12}',
  Carousel:
    '{"type":"Carousel","autoplay":true,"interval":6000,"children":[{"type":"Image","asset":"terrace.jpg","alt":"The terrace in the evening"},{"type":"Image","asset":"kitchen.jpg","alt":"The open kitchen"}]}',
  Matrix:
    '{"type":"Matrix","source":"{{ state.board }}","colorMode":"categorical","colors":{"0":"#f4f4f5","1":"#2563eb"},"square":true,"onCellClick":[{"type":"operation.call","operation":"play","params":{"row":"{{ this.row }}","col":"{{ this.col }}"},"writeTo":"state.board"}]}',
  Canvas:
    '{"type":"Canvas","source":"{{ state.shapes }}","width":320,"height":180,"background":"#0f172a","grid":{"cols":16,"rows":9},"onClick":[{"type":"state.set","target":"aim","value":"{{ this }}"}]}',
  WindowShell:
    '{"type":"WindowShell","id":"shell","toolbar":[{"type":"Toolbar","title":"Notes","search":{"bindTo":"query"}}],"sidebar":[{"type":"SourceList","bindTo":"folder","source":"{{ collection.folders }}"}],"children":[{"type":"Table","source":"{{ collection.notes.filter(\'folder\', \'==\', state.folder) }}","density":"compact"}],"statusBar":[{"type":"StatusBar","children":[{"type":"Text","content":"{{ collection.notes.count() }} notes"}]}]}',
  SourceList:
    '{"type":"SourceList","bindTo":"box","items":[{"label":"Inbox","value":"inbox","icon":"inbox","count":"{{ collection.letters.count() }}"},{"label":"Archive","value":"archive","icon":"archive","group":"Old"}]}',
  Inspector:
    '{"type":"Inspector","title":"Photo","target":"state.photo","emptyText":"Select a photo","sections":[{"label":"General","children":[{"type":"KeyValue","source":"{{ this }}","layout":"vertical"}]},{"label":"Notes","collapsible":false,"children":[{"type":"Text","content":"{{ this.notes }}"}]}]}',
  ContextMenu:
    '{"type":"ContextMenu","items":[{"label":"Open","actions":[{"type":"state.set","target":"note","value":"{{ this }}"}]},{"kind":"separator"},{"label":"Delete","danger":true,"disabled":"this.locked","actions":[{"type":"operation.call","operation":"platform.db.delete","params":{"collection":"notes","where":{"_id":"{{ this._id }}"}}}]}]}',
  CommandPalette:
    '{"type":"CommandPalette","commands":[{"label":"New note","shortcut":"Mod+N","actions":[{"type":"state.set","target":"note","value":null}]}],"sources":[{"source":"{{ collection.notes }}","labelField":"title","hintField":"folder","actions":[{"type":"state.set","target":"note","value":"{{ this }}"}]}]}',
  DropZone:
    '{"type":"DropZone","label":"Drop photos here","accept":"image/*","onDrop":[{"type":"state.set","target":"dropped","value":"{{ this.files }}"},{"type":"ui.toast","message":"{{ this.count }} photos added","variant":"success"}]}',
};
