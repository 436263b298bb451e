"""Finds out what hangs together, pair by pair."""


class Clusters:
    """The things are whatever can be a dict's key. One that was joined to nothing is a cluster of its own."""

    def __init__(self):
        self._leads_to = {}

    def join(self, one, other):
        one, other = self.of(one), self.of(other)
        if one != other:
            self._leads_to[one] = other

    def of(self, thing):
        """The one that stands for its whole cluster."""
        leads_to = self._leads_to
        while thing in leads_to:
            following = leads_to[thing]
            leads_to[thing] = leads_to.get(following, following)  # a shorter way for the next time
            thing = following
        return thing
