"""The language of Fusion's interface, as "German"."""

import adsk.core

general = adsk.core.Application.get().preferences.generalPreferences
names = {value: name for name, value in vars(adsk.core.UserLanguages).items() if name.endswith("Language")}
result = names.get(general.userLanguage, "").removesuffix("Language")
